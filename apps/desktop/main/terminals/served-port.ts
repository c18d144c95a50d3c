import { environmentOf, run } from '../kit/running-programs.ts'

/** Numbers are used again, so whom a program says to come from may go round in a circle. */
const MOST_PARENTS = 30

/**
 * Whether a program from an agent's terminal listens on a port. Its environment names the terminal, also when whoever has
 * started it is gone. Windows doesn't tell that, but what the program was started from.
 */
export async function servesPort(port: number, sessionId: string, firstPid: number): Promise<boolean> {
  const told = await listenersOn(port).catch(() => '') // nobody listens
  const pids = [...told.matchAll(/(?:^|pid=)(\d+)/gm)].map(([, pid]) => Number(pid))
  if (process.platform === 'win32') return pids.includes(firstPid)
  const environments = await Promise.all(pids.map(environmentOf))
  return environments.some((environment) => environment?.KELVARON_SESSION_ID === sessionId)
}

function listenersOn(port: number): Promise<string> {
  switch (process.platform) {
    case 'linux':
      return run('ss', '-Hltnp', `sport = :${port}`)
    case 'win32':
      return run('powershell', '-NoProfile', '-NonInteractive', '-Command', listenerWithParents(port))
    default:
      return run('lsof', '-nPt', `-iTCP:${port}`, '-sTCP:LISTEN')
  }
}

function listenerWithParents(port: number): string {
  return `
    $id = @(Get-NetTCPConnection -State Listen -LocalPort ${port})[0].OwningProcess
    for ($i = 0; $id -and $i -lt ${MOST_PARENTS}; $i++) {
      $id
      $id = (Get-CimInstance Win32_Process -Filter "ProcessId=$id").ParentProcessId
    }`
}
