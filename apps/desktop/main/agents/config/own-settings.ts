import { basename } from 'node:path'
import { atomicWrite } from '../../kit/atomic-write.ts'
import { backupsSince, copiesOf, readTextIfExists } from '../../kit/cli-config-io.ts'
import { realPath } from '../../kit/folder-look.ts'
import { logOf } from '../../kit/log.ts'
import { isOurName, type OpenSettings, type SettingsFiles, type SwitchTools, type Texts } from './agent-settings.ts'
import { isOurs, originalOf, type ProviderWriteState, planWayBack, type WayBack } from './write-state.ts'

const log = logOf('CliProviders')

/** The user's own settings, as the way back wrote them. */
export function ownSettings<Open extends OpenSettings>(agent: SettingsFiles<Open>, { files = {} }: ProviderWriteState) {
  const texts = Object.entries(files).flatMap(([name, { text }]) => (typeof text === 'string' ? [[name, text]] : []))
  return agent.open(Object.fromEntries(texts))
}

/** What is the user's own of these texts, and what of ours has to stay. */
export function withoutProvider<Open extends OpenSettings>(
  agent: SettingsFiles<Open>,
  state: ProviderWriteState,
  found: Texts,
): { readonly texts: Texts; readonly way: WayBack; readonly stuck: readonly string[] } {
  const settings = agent.open(found)
  const stuck = settings.removeOurs?.() ?? []
  const way = planWayBack(state, agent, settings)
  for (const [key, value] of Object.entries(way.changes)) {
    setValue(settings, key, value ?? agent.defaultOf?.(settings, key) ?? null)
  }
  const edited = settings.texts()
  const texts = Object.fromEntries(
    Object.entries(edited).map(([name, text]) => {
      const original = originalOf(state, name, found[name])
      const isWhole =
        original !== undefined && saysTheSame(settings, agent.open({ ...edited, [name]: original }), state)
      return [name, isWhole ? original : text]
    }),
  )
  return { texts, way, stuck }
}

/** An edit loses comments, order and spelling, so a file that nobody else has changed gets its old text back. */
function saysTheSame(edited: OpenSettings, original: OpenSettings, { priorValues }: ProviderWriteState): boolean {
  return Object.entries(priorValues).every(([key, prior]) => {
    const value = original.get(key)
    return value === prior || value === edited.get(key)
  })
}

/** The texts without what stands there only for agents that still run (`besideOwn`). */
export function withoutParting<Open extends OpenSettings>(
  agent: SettingsFiles<Open>,
  state: ProviderWriteState | null,
  found: Texts,
): Texts {
  if (state?.activeId !== '') return found
  const settings = agent.open(found)
  for (const key of Object.keys(state.writtenKeys)) {
    if (isOurs(state, key, settings.get(key))) setValue(settings, key, null)
  }
  return Object.fromEntries(
    Object.entries(settings.texts()).map(([name, text]) => [
      name,
      text === undefined ? text : (originalOf(state, name, found[name]) ?? text),
    ]),
  )
}

/** Without a record, what is ours by its name was left behind by a crash and is no setting of the user's. */
export function removeLeftovers(settings: OpenSettings, pointer: string): void {
  if (isOurName(settings.get(pointer)?.split('/')[0])) settings.set(pointer, null)
  settings.removeOurs?.()
}

/**
 * Copies that were made while the provider was on hold its key too, and nobody would look for it there. So does the file
 * to which a link has led meanwhile. They keep what is the user's own; what stood in the files before the switch isn't
 * touched.
 */
export function cleanCopies<Open extends OpenSettings>(
  agent: SettingsFiles<Open>,
  state: ProviderWriteState,
  files: readonly string[],
): void {
  if (!state.at) return
  for (const file of files) {
    const name = basename(file)
    try {
      const place = realPath(state.places?.[name] || file)
      const left = [place].filter((path) => path && path !== realPath(file))
      for (const copy of [...left, ...backupsSince(file, new Date(state.at))]) {
        const found = readTextIfExists(copy)
        const text = withoutProvider(agent, state, { [name]: found }).texts[name]
        if (text !== undefined && text !== found) atomicWrite(copy, text)
      }
    } catch (error) {
      log.warn(`a copy of ${name} may still hold the key of a provider:`, error)
    }
  }
}

/** Names the newest copy from before the agent was led to where it goes now. */
export function earlierText<Open extends OpenSettings>(
  tools: SwitchTools,
  agent: SettingsFiles<Open>,
  found: Texts,
): string {
  const leadsTo = (texts: Texts) => agent.open(texts).get(agent.pointer)
  const now = leadsTo(found)
  const copies =
    now === null ? [] : agent.files(tools).flatMap((file) => copiesOf(file).map((copy) => ({ file, copy })))
  const earlier = copies.findLast(({ file, copy }) => {
    try {
      return leadsTo({ ...found, [basename(file)]: readTextIfExists(copy) }) !== now
    } catch {
      return false // damaged
    }
  })
  return earlier ? `；用这家供应商之前的设置留在 ${earlier.copy.replace(tools.home, '~')}` : ''
}

export function setValue(settings: OpenSettings, key: string, value: string | null): void {
  if (settings.get(key) !== value) settings.set(key, value)
}
