const READ_TIMEOUT_MS = 5000

export interface CloudAccess {
  readonly base: string
  token(): string | undefined
}

/** Reads the presets that an earlier version kept in the cloud. Answers nothing on any failure. */
export async function presetList(cloud: CloudAccess): Promise<unknown> {
  try {
    const response = await fetch(`${cloud.base}/api/v1/presets`, {
      headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${cloud.token() ?? ''}` },
      signal: AbortSignal.timeout(READ_TIMEOUT_MS),
    })
    return response.ok ? await response.json() : undefined
  } catch {
    // the next start asks again
    return undefined
  }
}
