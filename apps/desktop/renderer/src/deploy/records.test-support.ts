import type { DeployServer, DeployStep, DeployTarget, DeployVersion } from '@kelvaron/shared'
import { vi } from 'vitest'

export function serverOf(id: string, rest: Partial<DeployServer> = {}): DeployServer {
  return {
    id,
    name: id,
    host: `${id}.example`,
    port: 22,
    user: 'root',
    authType: 'password',
    from: 'manual',
    updatedAt: 0,
    ...rest,
  }
}

export function stepOf(id: string, kind: DeployStep['kind'], commands: readonly string[] = []): DeployStep {
  return { id, kind, name: id, commands, notes: commands.map(() => '') }
}

export function targetOf(id: string, rest: Partial<DeployTarget> = {}): DeployTarget {
  return {
    id,
    name: id,
    serverId: 'server',
    source: 'local',
    flowOrder: [],
    remoteDir: '',
    trusted: false,
    steps: [stepOf('st_backup', 'backup', ['mv /app/* /b/']), stepOf('st_upload', 'upload')],
    updatedAt: 0,
    ...rest,
  }
}

export function versionOf(id: string, at: number, rest: Partial<DeployVersion> = {}): DeployVersion {
  return { id, targetId: 'target', at, note: '', via: 'local', ok: true, steps: [], ...rest }
}

/** A page storage with room for so many characters. */
export function stubStorage(stored: Readonly<Record<string, unknown>> = {}, room = Number.POSITIVE_INFINITY) {
  const storage = new Map(Object.entries(stored).map(([key, value]) => [key, asText(value)]))
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => {
      if (value.length > room) throw new Error('QuotaExceededError')
      storage.set(key, value)
    },
  })
  return storage
}

function asText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value)
}
