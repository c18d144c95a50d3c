import { type ProviderListAnswer, type ProviderTemplate, perAgent } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'

/** Vendors from which a new provider entry can start. The gateway's page for keys belongs to the deployment. */
export function providerTemplates(gatewayKeyPage = ''): ProviderListAnswer['templates'] {
  const complete = (row: ProviderTemplate) =>
    gatewayKeyPage !== '' && row.key.startsWith('quessa-') ? { ...row, apiKeyUrl: gatewayKeyPage } : row
  return perAgent((cli) => AGENT_OF[cli].providers.templates.map(complete))
}

/** Where the vendors' keys are made. */
export function keyPagesOf(templates: ProviderListAnswer['templates']): ReadonlySet<string> {
  const links = Object.values(templates).flatMap((rows) => rows.map(({ apiKeyUrl = '' }) => apiKeyUrl))
  return new Set(links.filter((link) => link.startsWith('https://')))
}
