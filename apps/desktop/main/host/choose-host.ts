import type { Host } from './host.ts'

/** Electron inside Electron, else the browser that is installed. Each is loaded only where it is used. */
export async function openHost(): Promise<Host> {
  if (process.versions.electron) {
    const { ElectronHost } = await import('./electron/electron-host.ts')
    return new ElectronHost()
  }
  const { ChromiumHost } = await import('./chromium/chromium-host.ts')
  return ChromiumHost.open()
}
