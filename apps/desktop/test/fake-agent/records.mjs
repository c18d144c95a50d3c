import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** Runs to its end, as the agents wait for their hooks. */
function run(command, args, input, shell) {
  return new Promise((resolve) => {
    const child = spawn(command, args, { shell, stdio: ['pipe', 'ignore', 'ignore'] })
    child.on('error', resolve)
    child.on('close', resolve)
    child.stdin.on('error', () => {})
    child.stdin.end(input)
  })
}

function readJson(file) {
  try {
    return JSON.parse(fs.readFileSync(file, 'utf8'))
  } catch {
    return {}
  }
}

/** The conversation files that the agent keeps in its home, and what it tells its hooks. */
export class Records {
  #kind
  #cwd
  #home = os.homedir()
  #id = randomUUID()
  #turns = 0
  #file

  constructor(kind, cwd) {
    this.#kind = kind
    this.#cwd = cwd
    const now = new Date()
    const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, '0'))
    this.#file = {
      claude: path.join('.claude/projects', cwd.replace(/[^A-Za-z0-9]/g, '-'), `${this.#id}.jsonl`),
      codex: path.join(
        '.codex/sessions',
        ...day,
        `rollout-${now.toISOString().slice(0, 19).replaceAll(':', '-')}-${this.#id}.jsonl`,
      ),
      gemini: path.join('.gemini/tmp/project/chats', `session-${this.#id}.json`),
      kimi: path.join('.kimi-code/session_index.jsonl'),
    }[kind]
  }

  hasHistory() {
    const depth = { claude: 1, codex: 4, gemini: 3, kimi: 0 }[this.#kind]
    let folder = path.join(this.#home, this.#file)
    for (let i = 0; i < Math.max(1, depth); i++) folder = path.dirname(folder)
    return fs.existsSync(folder) && fs.readdirSync(folder, { recursive: true }).some((name) => /\.jsonl?$/.test(name))
  }

  wantsPlainScreen() {
    return this.#kind === 'claude' && readJson(path.join(this.#home, '.claude/settings.json')).tui === 'default'
  }

  async turnBegan(prompt, hadPastes) {
    if (this.#turns++ === 0 && this.#kind === 'codex') {
      this.#write({ type: 'session_meta', payload: { id: this.#id, cwd: this.#cwd } })
      // the request for a title is reported as a turn too, under a conversation that has no file
      setTimeout(() => this.#notifyCodex(randomUUID(), prompt, '{"title":"Scripted session"}'), 200)
    }
    const text = hadPastes ? `<pasted_content id="1">${prompt}</pasted_content>` : prompt
    if (this.#kind === 'claude') {
      this.#write({ type: 'user', timestamp: new Date().toISOString(), message: { role: 'user', content: prompt } })
      await this.#hookClaude('UserPromptSubmit', { prompt: text })
    }
  }

  async turnEnded(prompt, answer) {
    const usage = { input_tokens: 100, output_tokens: 20, cached_input_tokens: 0 }
    if (this.#kind === 'claude') {
      const content = [{ type: 'text', text: answer }]
      const message = { role: 'assistant', model: 'claude-scripted', content, usage }
      const timestamp = new Date().toISOString()
      await this.#hookClaude('Stop', { last_assistant_message: answer, stop_hook_active: false })
      // its last lines reach the file after the report
      await sleep(400)
      this.#write({ type: 'assistant', timestamp, message })
    } else if (this.#kind === 'codex') {
      const total = { input_tokens: 100 * this.#turns, output_tokens: 20 * this.#turns }
      this.#write({ type: 'event_msg', payload: { type: 'token_count', info: { total_token_usage: total } } })
      await this.#notifyCodex(this.#id, prompt, answer)
      await sleep(10)
    } else this.#write({ prompt, answer })
  }

  async sessionEnded() {
    if (this.#kind === 'claude') await this.#hookClaude('SessionEnd', { reason: 'prompt_input_exit' })
  }

  #write(line) {
    const file = path.join(this.#home, this.#file)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.appendFileSync(file, `${JSON.stringify(line)}\n`)
  }

  async #hookClaude(event, details) {
    const settings = readJson(path.join(this.#home, '.claude/settings.json'))
    const payload = JSON.stringify({
      session_id: this.#id,
      transcript_path: path.join(this.#home, this.#file),
      cwd: this.#cwd,
      hook_event_name: event,
      ...details,
    })
    for (const hook of (settings.hooks?.[event] ?? []).flatMap((entry) => entry.hooks ?? [])) {
      await run(hook.command, [], payload, true)
    }
  }

  async #notifyCodex(thread, prompt, answer) {
    const file = path.join(this.#home, '.codex/config.toml')
    const config = fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''
    const notify = /^notify\s*=\s*(\[[^\]]*\])/m.exec(config.split(/^\s*\[/m)[0])?.[1]
    if (!notify) return
    const [program, ...args] = JSON.parse(notify)
    const payload = {
      type: 'agent-turn-complete',
      'thread-id': thread,
      'turn-id': randomUUID(),
      cwd: this.#cwd,
      'input-messages': [prompt],
      'last-assistant-message': answer,
    }
    await run(program, [...args, JSON.stringify(payload)], '', false)
  }
}
