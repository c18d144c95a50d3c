import { type Ground, Refusal, recordOf, type Section } from './sections.ts'

/** The settings that follow a user to other computers, and the presets of earlier versions. */
export function settingsSection({ file }: Ground): Section {
  const { settings: copies, presets } = file.state
  return {
    users: {
      'GET /api/v1/user-settings': (user) => ({ json: copies[user.id] ?? { settings: {}, updatedAt: 0 } }),
      'PUT /api/v1/user-settings': (user, { body }) => {
        const { settings: sent, baseUpdatedAt } = recordOf(body)
        const current = copies[user.id]?.updatedAt ?? 0
        if (baseUpdatedAt !== current) throw new Refusal(409, '云端的设置已在另一台电脑上改过')
        const texts = Object.entries(recordOf(sent)).filter(
          (entry): entry is [string, string] => typeof entry[1] === 'string',
        )
        const updatedAt = Math.max(Date.now(), current + 1)
        copies[user.id] = { settings: Object.fromEntries(texts), updatedAt }
        file.save()
        return { json: { ok: true, updatedAt } }
      },
      'GET /api/v1/presets': (user) => ({
        json: { groups: presets[user.id] ?? [], serverTime: new Date().toISOString() },
      }),
    },
  }
}
