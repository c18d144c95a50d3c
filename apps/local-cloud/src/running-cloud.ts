import { readState } from './state-file.ts'

/** The address of the cloud that already serves this state file, if one does. */
export async function findRunningCloud(stateFile: string): Promise<string | undefined> {
  const address = readState(stateFile)?.address
  if (!address?.port || !address.path) return undefined
  const url = cloudUrl(address)
  try {
    // Only the right cloud knows the secret path.
    const answer = await fetch(`${url}/alive`, { signal: AbortSignal.timeout(2_000) })
    return answer.ok ? url : undefined
  } catch {
    return undefined
  }
}

export function cloudUrl({ port, path }: { readonly port: number; readonly path: string }): string {
  return `http://127.0.0.1:${port}/${path}`
}
