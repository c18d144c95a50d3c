import { runCodexNotify } from './agents/codex/notify.ts'

// an agent waits for this at every turn, so nothing else may be loaded before it
if (runCodexNotify(process.argv, process.env)) process.exit(0)

const { startApp } = await import('./shell/app-startup.ts')
await startApp()
