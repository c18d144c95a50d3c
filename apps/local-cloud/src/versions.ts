import type { Section } from './sections.ts'

/** Releases of Pelora and its phone app. Nothing is published here. */
export function versionsSection(): Section {
  return {
    users: {
      'GET /api/v1/app-versions/latest': () => ({ json: {} }),
    },
  }
}
