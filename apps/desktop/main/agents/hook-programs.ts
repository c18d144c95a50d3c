import { join } from 'node:path'
import type { HookPlace } from './hooks.ts'

/**
 * The small programs that the agents run to report to us. They find everything in the variables that our terminals
 * give, and end at once, quietly, for an agent that was started elsewhere.
 */

/** These also mark our entries in the agents' settings. */
export const CLAUDE_SHIM = 'kelvaron-claude-hook.cmd'
export const KIMI_SHIM = 'kelvaron-kimi-hook.cmd'
export const CODEX_SHIM = 'kelvaron-codex-notify.cmd'
/** An earlier form, still found in configurations. */
export const OLD_CODEX_SHIM = 'kelvaron-codex-notify.ps1'
/** Takes its report from the standard input. */
const HOOK_BRIDGE = 'claude-hook.cjs'
export const CODEX_BRIDGE = 'codex-notify.cjs'

export const PROGRAM_NAMES = [CLAUDE_SHIM, KIMI_SHIM, HOOK_BRIDGE, CODEX_SHIM, OLD_CODEX_SHIM, CODEX_BRIDGE]

/** Stands in each program, so that changed content is written anew. */
export const HOOK_SCRIPT_VERSION = 6

interface HookProgram {
  readonly name: string
  readonly content: string
  readonly isExecutable: boolean
}

export function hookPrograms(platform: NodeJS.Platform): HookProgram[] {
  const shim = platform === 'win32' ? batchShim : shellShim
  return [
    { name: CLAUDE_SHIM, content: shim('kelvaron-claude-hook', HOOK_BRIDGE, 'claude'), isExecutable: true },
    { name: KIMI_SHIM, content: shim('kelvaron-kimi-hook', HOOK_BRIDGE, 'kimi'), isExecutable: true },
    { name: HOOK_BRIDGE, content: hookBridge, isExecutable: false },
    { name: CODEX_SHIM, content: shim('kelvaron-codex-notify', CODEX_BRIDGE, 'codex'), isExecutable: true },
    { name: CODEX_BRIDGE, content: codexBridge, isExecutable: false },
  ]
}

/**
 * Runs one of them. Outside Windows a shell reads the command, so it needs no path: many people share an agent's settings
 * between their computers, and where the program isn't, the agent would complain at each turn.
 */
export function hookCommand({ folder, platform }: HookPlace, shim: string): string {
  if (platform === 'win32') return `"${join(folder, shim)}"`
  return `[ -z "$KELVARON_HOOK_DIR" ] || "$KELVARON_HOOK_DIR/${shim}"`
}

/** Holds no path: batch files are read in the system's old code page, which can't write every user's folder. */
function batchShim(name: string, bridge: string, agent: string): string {
  return [
    '@echo off',
    `rem ${name} v${HOOK_SCRIPT_VERSION}`,
    'set ELECTRON_RUN_AS_NODE=1',
    'if not defined KELVARON_HOOK_EXE exit /b 0',
    'if not defined KELVARON_HOOK_DIR exit /b 0',
    `"%KELVARON_HOOK_EXE%" "%KELVARON_HOOK_DIR%\\${bridge}" ${agent} %*`,
    'exit /b 0',
    '',
  ].join('\r\n')
}

/** A Claude Code without a terminal was started by another agent: its questions are not the user's. */
const ONLY_IN_TERMINAL = `case $(ps -o tty= -p "$CLAUDE_PID" 2>/dev/null) in '?'*) exit 0 ;; esac\n`

function shellShim(name: string, bridge: string, agent: string): string {
  return `#!/bin/sh
# ${name} v${HOOK_SCRIPT_VERSION}
[ -n "$KELVARON_HOOK_EXE" ] && [ -n "$KELVARON_HOOK_DIR" ] || exit 0
${agent === 'claude' ? ONLY_IN_TERMINAL : ''}ELECTRON_RUN_AS_NODE=1 "$KELVARON_HOOK_EXE" "$KELVARON_HOOK_DIR/${bridge}" ${agent} "$@"
exit 0
`
}

const appendEvent = `function append(payload, added) {
  try {
    const event = { ...JSON.parse(payload), _kelvaronSessionId: sessionId, _at: Date.now(), ...added }
    fs.mkdirSync(folder, { recursive: true })
    fs.appendFileSync(path.join(folder, 'spool-' + sessionId + '.jsonl'), JSON.stringify(event) + '\\n')
  } catch {
    // the agent must never notice
  }
}`

const head = `const fs = require('node:fs')
const path = require('node:path')

const sessionId = process.env.KELVARON_SESSION_ID
const folder = process.env.KELVARON_SPOOL_DIR
if (!sessionId || !folder) process.exit(0)
`

const hookBridge = `// kelvaron-claude-hook v${HOOK_SCRIPT_VERSION}
${head}
// the agent waits for its hooks
setTimeout(() => process.exit(0), 5000).unref()

let payload = ''
process.stdin.setEncoding('utf8')
process.stdin.on('data', (chunk) => {
  payload += chunk
  if (payload.length > 1048576) process.exit(0)
})
process.stdin.on('error', () => process.exit(0))
process.stdin.on('end', () => {
  append(payload, { _agent: process.argv[2] })
  process.exit(0)
})

${appendEvent}
`

const codexBridge = `// kelvaron-codex-notify v${HOOK_SCRIPT_VERSION}
${head}
append(process.argv.length > 2 ? process.argv[process.argv.length - 1] : '', { _agent: 'codex', hook_event_name: 'CodexNotify' })
// Electron runs this as an application, which would wait for windows
process.exit(0)

${appendEvent}
`
