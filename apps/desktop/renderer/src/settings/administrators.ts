import type { AuthUser } from '@kelvaron/shared'

/** Only hides screens: who may publish is decided by the cloud. */
export function isAdministrator(user: AuthUser | null): boolean {
  const list = document.querySelector<HTMLMetaElement>('meta[name="administrators"]')?.content ?? ''
  const ids = list.split(',').map((id) => id.trim())
  return Boolean(user?.id) && ids.includes(user?.id ?? '')
}
