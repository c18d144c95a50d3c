import { execFile } from 'node:child_process'
import { once } from 'node:events'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import {
  type DeployProgressEvent,
  type DeployQuestion,
  type DeployQuestionAnswer,
  type DeployStep,
  deployServer,
  deployStep,
  deployTarget,
  read,
} from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DeployLlm, type StepVerdict } from '../advice/llm.ts'
import { keptNames } from '../remote/kept-names.ts'
import { untypeable } from '../remote/remote-shell.ts'
import { CMD_ERR_RE } from '../remote/text.ts'
import type { CommandResult, DeployRunContext, DeployTransport, MainSession } from '../remote/transport.ts'
import { CalmLines } from './calm-lines.ts'
import { DeployRunner } from './runner.ts'

let root: string
let events: DeployProgressEvent[]
let stop: AbortController
/** How the user answers each question; without an answer the run ends. */
let answer: (question: Omit<DeployQuestion, 'qid'>) => DeployQuestionAnswer
let verdicts: Record<string, StepVerdict>
let typed: string[]
/** In place of what the server would do. */
let results: Record<string, Partial<CommandResult>>
let openSessions: number
let started: { readonly command: string; readonly folder: string }[]
let llm: DeployLlm

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'deploy-runner-'))
  mkdirSync(join(root, 'home'))
  events = []
  typed = []
  started = []
  stop = new AbortController()
  answer = () => ({ action: 'abort' })
  verdicts = {}
  results = {}
  openSessions = 0
  llm = new DeployLlm(() => ({ apiKey: 'key', baseUrl: 'http://127.0.0.1:1', model: '' }))
  llm.analyzeStepByLLM = async (command) => verdicts[command]
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(root, { recursive: true, force: true })
})

/** A shell of this computer stands in for the server's. */
function shell(): MainSession {
  const home = join(root, 'home')
  let folder = home
  openSessions += 1
  return {
    get folder() {
      return folder === home ? '' : folder
    },
    open: async () => undefined,
    sshExec: (command, options) =>
      new Promise((resolve) => {
        typed.push(command)
        const planned = results[command]
        if (planned) return resolve({ ok: true, output: '', isRunning: false, ...planned })
        const script = `${command}\npwd >&3`
        execFile(
          'bash',
          ['-c', `exec 3>"$0"; exec 2>&1; ${script}`, join(root, 'pwd')],
          { cwd: folder, env: { ...process.env, HOME: join(root, 'home') } },
          (_, output) => {
            folder = readFileSync(join(root, 'pwd'), 'utf8').trim() || folder
            for (const line of output.split('\n').filter(Boolean)) options?.onLine?.(line)
            resolve({ ok: !CMD_ERR_RE.test(output), output: output.trimEnd(), isRunning: false })
          },
        )
      }),
    startService: async ({ command, folder: wanted }) => {
      if (folder === home && wanted) folder = wanted
      started.push({ command, folder })
      const [, next] = /^cd (\S+) &&/.exec(command) ?? []
      if (next) folder = join(folder, next)
      return { ok: true, how: 'ready', output: '' }
    },
    depth: 1,
    leaveTo: async () => undefined,
    othersIn: async () => [],
    interrupt: async () => void typed.push('^C'),
    close: async () => {
      openSessions -= 1
      return undefined
    },
  }
}

const transport: DeployTransport = {
  openMainSession: shell,
  sshOnce: async (command) => {
    const session = shell()
    const { ok, output } = await session.sshExec(command)
    await session.close()
    return { ok, output }
  },
  tidyUp: async () => {},
  runScp: async ({ localPath, remotePath, isFolder, withoutPackages }) => {
    const kept = isFolder ? keptNames(localPath, withoutPackages).map((name) => join(localPath, name)) : []
    // as the real client does it
    cpSync(localPath, remotePath, { recursive: true, dereference: true, filter: (path) => !kept.includes(path) })
    return { ok: true }
  },
  verifyDirUpload: async () => ({ ok: true, how: 'checked' }),
  runLocal: async (folder, command, onLine) =>
    new Promise((resolve) => {
      execFile('bash', ['-c', command], { cwd: folder, maxBuffer: 10_000_000 }, (error, output) => {
        for (const line of output.split('\n').filter(Boolean)) onLine(line)
        resolve({ ok: !error, code: error ? Number(error.code) : 0 })
      })
    }),
}

const runner = () =>
  new DeployRunner({
    openTransport: () => transport,
    llm,
    trace: () => {},
  })

const card = (id: string, kind: DeployStep['kind'], commands: string[], fields = {}) =>
  read(deployStep, { id, kind, name: id, commands, ...fields })!

/** Its lines are as calm as those of a real one. */
function openRun(): DeployRunContext {
  const lines = new CalmLines((event) => void events.push(event))
  const emit = (event: DeployProgressEvent) => lines.emit(event)
  return {
    emit,
    signal: stop.signal,
    stop: () => stop.abort('用户手动停止'),
    askUser: async (question) => {
      emit({ type: 'question', qid: 'q', ...question })
      return stop.signal.aborted ? { action: 'abort' } : answer(question)
    },
  }
}

const order = (fields: object) => ({
  run: openRun(),
  target: read(deployTarget, { id: 't-1', name: 'site', source: 'none', ...fields })!,
  server: read(deployServer, { id: 's-1', host: 'h' })!,
  interruption: (why: string) => `${why}，做到一半`,
  lastWhole: [],
  copies: [],
})

const lines = (key?: string) =>
  events.flatMap((event) => (event.type === 'line' && (!key || event.key === key) ? [event.line] : []))
const questions = () => events.flatMap((event) => (event.type === 'question' ? [event.text] : []))
const learnt = () => events.filter((event) => event.type === 'experience')

function write(files: Readonly<Record<string, string>>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), text)
  }
}

const filesIn = (folder: string) =>
  Object.fromEntries(
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
      .filter(
        (name) =>
          !readdirSync(dirname(join(root, folder, name)), { withFileTypes: true })
            .find((entry) => name.endsWith(entry.name))
            ?.isDirectory(),
      )
      .map((name) => [name, readFileSync(join(root, folder, name), 'utf8')]),
  )

test('a site is published over the old one, which comes back with the rollback', async () => {
  const old = { 'index.html': 'old', 'css/a.css': 'old', 'uploads/cat.png': 'cat' }
  write(Object.fromEntries(Object.entries(old).map(([name, text]) => [`live site/${name}`, text])))
  write({ 'project/build.sh': 'mkdir -p dist/css; echo new | tee dist/index.html dist/css/a.css dist/css/b.css' })
  const live = join(root, 'live site')
  const target = {
    source: 'local',
    localArtifactDir: join(root, 'project'),
    localBuildCmd: 'bash build.sh',
    steps: [
      card('back', 'backup', [`mkdir -p ${root}/bak/v-20260101-0000`, `mv '${live}'/* ${root}/bak/v-20260101-0000/`], {
        notes: ['目录名中的时间 20260101-0000 为示意，执行时自动用当前时间'],
        params: {},
      }),
      card('up', 'upload', [], { uploadPath: live }),
      card('health', 'health', [`cat '${live}/index.html'; echo '{"status":"UP"}'`]),
    ],
  }
  const published = await runner().deployExecute(order(target))
  expect(published).toMatchObject({ ok: true, backup: { restores: { length: 1 } } })
  expect(filesIn('live site')).toEqual({ 'index.html': 'new\n', 'css/a.css': 'new\n', 'css/b.css': 'new\n' })
  expect(lines('verify')).toContain('健康检查通过 ✓')
  expect(questions()).toEqual([])

  const version = { id: 'v1', restores: published.backup?.restores ?? [] }
  expect(await runner().deployRollback(order(target), version)).toMatchObject({ ok: true })
  expect(filesIn('live site')).toEqual({ ...old, 'css/b.css': 'new\n' })
  expect(openSessions).toBe(0)
})

test('a comment among the commands is for people only', async () => {
  const steps = [card('a', 'update', ['# the cache', 'echo 1'])]
  expect(await runner().deployExecute(order({ steps }))).toMatchObject({ ok: true })
  expect(typed).toEqual(['echo 1'])
})

test('a failed command is asked about, and only it runs again', async () => {
  answer = ({ text }) => (text.includes('失败') ? { action: 'retry', input: ' echo mended ' } : { action: 'abort' })
  results['sh broken'] = { ok: false, output: 'sh: command not found' }
  const steps = [card('a', 'custom', ['echo 1', 'mkdir logs', 'sh broken', 'echo 4'])]
  expect(await runner().deployExecute(order({ steps }))).toMatchObject({ ok: true })
  expect(typed).toEqual(['echo 1', 'mkdir -p logs', 'sh broken', 'echo mended', 'echo 4'])
  expect(learnt()).toMatchObject([{ stepId: 'a', index: 2, newCmd: 'echo mended' }])
})

test('a command whose condition does not hold has not failed', async () => {
  const command = '[ -f .env ] && sh broken'
  results[command] = { ok: false, output: '', note: '命令失败，退出码 1' }
  const publish = (...commands: string[]) =>
    runner().deployExecute(order({ steps: [card('a', 'custom', [...commands, command])] }))
  expect(await publish()).toMatchObject({ ok: true })
  expect(questions()).toEqual([])
  expect(await publish('touch .env')).toMatchObject({ ok: false })
  expect(questions()).toHaveLength(1)
})

test('what a model proposes stands in the question, but Enter tries the own command again', async () => {
  results['git pull'] = { ok: false, output: 'conflict', note: '命令失败，退出码 1' }
  // a model may not talk a failure away either
  verdicts['git pull'] = { ok: true, reason: 'fine', fixedCmd: 'git reset --hard' }
  expect(await runner().deployExecute(order({ steps: [card('a', 'update', ['git pull'])] }))).toMatchObject({
    ok: false,
  })
  const detail = expect.stringContaining('：git reset --hard\n')
  expect(events).toContainEqual(expect.objectContaining({ type: 'question', draft: 'git pull', detail }))
  expect(typed).toEqual(['git pull'])
  expect(learnt()).toEqual([])
})

test('a start command whose file has another name is mended unasked, where that file is there', async () => {
  write({ 'home/start.sh': 'echo up' })
  results['sh strat.sh'] = { ok: false, output: 'No such file or directory' }
  verdicts['sh strat.sh'] = { ok: false, reason: 'typo', fixedCmd: 'sh start.sh' }
  expect(await runner().deployRestartExecute(order({ steps: [card('a', 'restart', ['sh strat.sh'])] }))).toMatchObject({
    ok: true,
  })
  expect(questions()).toEqual([])
  expect(learnt()).toMatchObject([{ newCmd: 'sh start.sh' }])
})

test.each([
  ['one that fails', 'resed.sh', 'port in use'],
  ['one that is missing', 'refresh.sh', 'No such file or directory'],
])('no script takes the place of %s, only because it lies there', async (_case, own, output) => {
  write({ 'home/resed.sh': 'exit 1', 'home/reset.sh': 'touch reset' })
  results[`sh ${own}`] = { ok: false, output }
  verdicts[`sh ${own}`] = { ok: false, reason: 'try that', fixedCmd: 'sh reset.sh' }
  await runner().deployRestartExecute(order({ steps: [card('a', 'restart', [`sh ${own}`])] }))
  expect(questions()).toHaveLength(1)
  expect(existsSync(join(root, 'home/reset'))).toBe(false)
})

test('a command that still runs is never taken for done, nor started twice', async () => {
  results['tar x'] = { ok: false, isRunning: true, output: 'file 1\nfile 2' }
  verdicts['tar x'] = { ok: true, reason: 'looks fine', fixedCmd: 'tar xf x' }
  answer = () => {
    results['tar x'] = { ok: true }
    return { action: 'retry' }
  }
  await runner().deployExecute(order({ steps: [card('a', 'backup', ['tar x'])] }))
  expect(questions()).toEqual(['步骤「a」没有备份完整'])
  expect(typed).toEqual(['tar x', '^C', 'tar x'])
})

test('a backup that has nothing to save is told of, and one that fails is asked about', async () => {
  const steps = [card('a', 'backup', ['cp none.jar bak.jar', 'mkdir x', 'cp x y'])]
  answer = () => ({ action: 'skip' })
  const result = await runner().deployExecute(order({ steps }))
  const warnings = ['没有可备份的内容：none.jar 不存在', '没有完整的备份']
  expect(result).toEqual({ ok: true, warnings, backup: { restores: [], files: [] } })
  expect(questions()).toEqual(['步骤「a」没有备份完整'])
  expect(lines('verify').filter((line) => line.startsWith('⚠'))).toEqual(warnings.map((text) => `⚠ ${text}`))
})

test.each([
  ['echo taken', 1, 'cp -a live/. bak/'],
  ['echo taken', 2, 'cp -a live/. bak/'],
  ['printf', 1, 'cp -a live/. bak/$(date +%Y-%m)/'],
])('a backup joins no earlier copy and has a way back, also where %j is lost %i times', async (look, losses, typed) => {
  write({ 'home/live/page': 'new', 'home/bak/page': 'old' })
  let left = losses
  const isLost = (command: string) => command.includes(look) && left-- > 0
  results = new Proxy(
    {},
    { get: (_, command) => (isLost(String(command)) ? { ok: false, isRunning: true } : undefined) },
  )
  const { backup } = await runner().deployExecute(order({ steps: [card('a', 'backup', [typed])] }))
  expect([readFileSync(join(root, 'home/bak/page'), 'utf8'), questions()]).toEqual(['old', []])
  expect(backup?.restores).toEqual([expect.stringMatching(/^cp -a bak[-/]\d{4}[\d-]+\/\. live\/$/)])
})

test('a file that was moved into a folder comes back, and not that folder in its place', async () => {
  write({ 'home/live/app.jar': 'old', 'home/bak/other': 'x', 'project/index.html': 'new' })
  const steps = [
    card('a', 'backup', ['mv live/app.jar bak']),
    card('b', 'upload', [], { uploadPath: join(root, 'home/live') }),
  ]
  const target = { source: 'local', localArtifactDir: join(root, 'project'), steps }
  const { backup } = await runner().deployExecute(order(target))
  await runner().deployRollback(order({}), { id: 'v', restores: backup!.restores })
  expect(readFileSync(join(root, 'home/live/app.jar'), 'utf8')).toBe('old')
})

test.each([
  ['cp -af live/.', 'live/data/bak'],
  ['mv live/*', 'live/data/bak'],
  ['cp -af live/.', 'live'],
  ['mv live/*', 'live'],
])('a backup inside the folder that it saves holds all but the backups: %s to %s', async (save, place) => {
  // whichever of them a folder lists first
  const names = ['a.html', 'b.html', 'data/shop.db', 'data/.key', 'c.html', 'd.html']
  const live = Object.fromEntries(names.map((name) => [name, name]))
  const earlier = `home/${place}/live-20250101-0000`
  write({ ...Object.fromEntries(names.map((name) => [`home/live/${name}`, name])), [`${earlier}/x`]: 'x' })
  const folder = `${place}/live-20260101-0000`
  const { ok } = await runner().deployExecute(
    order({ steps: [card('a', 'backup', [`mkdir -p ${folder}`, `${save} ${folder}/`])], source: 'local' }),
  )
  expect([ok, questions()]).toEqual([true, []])
  expect([filesIn(`home/${folder}`), filesIn(earlier)]).toEqual([live, { x: 'x' }])
})

test('what a failed move has brought away comes back, and what has stayed is left alone', async () => {
  write({ 'home/live/a': 'a', 'home/live/b': 'b' })
  const commands = ['mkdir -p bak-20260101-0000/b/full && mv live/* bak-20260101-0000/']
  const steps = [card('a', 'backup', commands, { notes: ['时间仅为示例'] })]
  const { ok, backup } = await runner().deployExecute(order({ source: 'local', steps }))
  expect(ok).toBe(false)
  expect(existsSync(join(root, 'home/live/a'))).toBe(false)
  await runner().deployRollback(order({}), { id: 'v', restores: backup!.restores })
  expect(filesIn('home/live')).toMatchObject({ a: 'a', b: 'b' })
  // there can be no such folder, as on a full disk: then nothing waits there for its way back
  write({ 'home/file': '' })
  const impossible = [card('a', 'backup', ['mv live/* file/bak/'])]
  expect(await runner().deployExecute(order({ source: 'local', steps: impossible }))).toEqual({
    ok: false,
    error: '用户中止：步骤「a」失败',
  })
})

test.each([
  ['moves the files of a service that gets no new ones', [card('a', 'backup', ['mkdir -p bak', 'mv live/* bak/'])], {}],
  [
    'cleans up where the service lives',
    [card('a', 'gc', ['cd live', 'rm -rf x'], { params: { root: '~/live/' } })],
    {},
  ],
  ['deletes in a folder that it has not reached', [card('a', 'gc', ['cd /none/at/all', 'rm -rf live'])], {}],
  ['goes on in the wrong folder', [card('a', 'custom', ['cd /none/at/all', 'rm -rf live'])], {}],
  ['keeps versions in the folder above the service', [], { backupRoot: '~/', keepVersions: 1 }],
])('no run %s', async (_what, steps, fields) => {
  write({ 'home/live/x': 'x', 'home/other/x': 'x' })
  answer = () => ({ action: 'skip' })
  const result = await runner().deployExecute(order({ steps, remoteDir: '/root/live', ...fields }))
  expect(result.ok).toBe(true)
  expect(filesIn('home')).toMatchObject({ 'live/x': 'x', 'other/x': 'x' })
  expect(lines('verify').join()).toMatch(/⚠.*跳过/)
})

test('only a clear yes lets an upload over files that have no copy', async () => {
  write({ 'project/index.html': 'new', 'www/index.html': 'old' })
  const answers = ['retry', 'abort'] as const
  answer = () => ({ action: answers[questions().length - 1] ?? 'abort' })
  const upload = card('b', 'upload', [], { uploadPath: join(root, 'www') })
  const steps = [card('a', 'backup', ['mv none/* bak/']), upload]
  await runner().deployExecute(order({ source: 'local', localArtifactDir: join(root, 'project'), steps }))
  expect(questions()).toEqual(['要覆盖的文件没有备份', '要覆盖的文件没有备份'])
  expect(filesIn('www')).toEqual({ 'index.html': 'old' })
})

test('half an answer to what an upload would overwrite is no leave to do so', async () => {
  write({ 'project/index.html': 'new', 'www/index.html': 'old' })
  const half = { ok: false, output: `folder\n${root}/www`, error: '命令无响应' }
  vi.spyOn(transport, 'sshOnce').mockResolvedValueOnce(half).mockResolvedValueOnce(half)
  answer = () => ({ action: 'abort' })
  const steps = [card('b', 'upload', [], { uploadPath: join(root, 'www') })]
  await runner().deployExecute(order({ source: 'local', localArtifactDir: join(root, 'project'), steps }))
  expect([questions(), filesIn('www')]).toEqual([['查不到要覆盖的文件是否都已备份'], { 'index.html': 'old' }])
})

test('many single files count as saved also where a shell takes no long line', async () => {
  const names = Array.from({ length: 9 }, (_, at) => `config-${at}.json`)
  write(Object.fromEntries(names.flatMap((name) => ['project', 'www'].map((folder) => [`${folder}/${name}`, folder]))))
  const asked = vi.spyOn(transport, 'sshOnce')
  const saves = names.map((name) => `cp ${root}/www/${name} ${root}/${name}`)
  const steps = [card('a', 'backup', saves), card('b', 'upload', [], { uploadPath: join(root, 'www') })]
  const target = { source: 'local', localArtifactDir: join(root, 'project'), artifactPath: '.', steps }
  const { ok, warnings, backup } = await runner().deployExecute(order(target))
  expect([ok, warnings, questions(), backup?.restores.length]).toEqual([true, undefined, [], names.length])
  for (const [command] of asked.mock.calls) expect(untypeable(command, 1000)).toBe(undefined)
})

test.each([
  ['cp -a', '上传失败', [], 'new'],
  ['cp -a', '没配「上传目标」', [], 'new'],
  ['tar cf www.tar', '上传失败', ['要覆盖的文件没有备份'], 'of others'],
])(
  'an upload that is led to another folder saves first what it overwrites there, or asks: %s, %s',
  async (save, question, asked, text) => {
    write({ 'project/index.html': 'new', 'www/index.html': 'old', 'other/index.html': 'of others' })
    const hasPath = question === '上传失败'
    if (hasPath) vi.spyOn(transport, 'runScp').mockResolvedValueOnce({ ok: false, error: 'Permission denied' })
    answer = ({ text }) => (text === question ? { action: 'retry', input: join(root, 'other') } : { action: 'abort' })
    const backup = card('a', 'backup', [`${save} ${root}/www/. ${root}/bak/`])
    const steps = [backup, card('b', 'upload', [], hasPath ? { uploadPath: join(root, 'www') } : {})]
    const result = await runner().deployExecute(
      order({ source: 'local', localArtifactDir: join(root, 'project'), steps }),
    )
    expect([questions(), filesIn('other')]).toEqual([[question, ...asked], { 'index.html': text }])
    await runner().deployRollback(order({}), { id: 'v', restores: [], ...result.backup })
    expect(filesIn('other')).toEqual({ 'index.html': 'of others' })
  },
)

test.each([
  ['scp: dest open "site/a": Permission denied', '不能写入这里'],
  ['scp: open local "././a": Permission denied', '没有权限读取'],
  ['scp: local opendir "././data": Permission denied', '没有权限读取'],
  ['scp: local "././node_modules/a" is not a regular file', '换成真正的文件夹'],
])('an upload that fails says what to do: %s', async (error, advice) => {
  write({ 'project/index.html': 'new' })
  vi.spyOn(transport, 'runScp').mockResolvedValueOnce({ ok: false, error })
  let told = ''
  answer = ({ detail = '' }) => {
    told = detail
    return { action: 'abort' }
  }
  const steps = [card('a', 'upload', [], { uploadPath: join(root, 'www') })]
  await runner().deployExecute(order({ source: 'local', localArtifactDir: join(root, 'project'), steps }))
  expect(told).toContain(advice)
})

test.each([
  ['an empty folder', { 'www/other': 'x' }, [], undefined, []],
  ['files without any backup', { 'www/index.html': 'old' }, [], ['旧文件没有备份'], []],
  [
    'files beside those that the backup looks for',
    { 'www/index.html': 'old' },
    [card('a', 'backup', ['sh -c "echo stopped"', 'mv none/* bak/'])],
    undefined,
    ['要覆盖的文件没有备份'],
  ],
  [
    'files for which the backup only makes a folder',
    { 'www/index.html': 'old' },
    [card('a', 'backup', ['test -d bak || mkdir bak && chmod 700 bak'])],
    undefined,
    ['要覆盖的文件没有备份'],
  ],
  [
    'files that an archive holds',
    { 'www/index.html': 'old' },
    [card('a', 'backup', ['tar cf www.tar ../www'])],
    undefined,
    [],
  ],
  [
    'the one before it, which is on its way to what is saved',
    { 'www/index.html': 'old', 'home/site/index.html': 'old' },
    [
      card('a', 'backup', ['cp -a ~/site/index.html ~/bak.html']),
      card('c', 'update', ['cd ~/site', 'cp ../../www/index.html . && touch built']),
    ],
    undefined,
    [],
  ],
])('an upload over %s says so, or asks first', async (_, there, steps, warnings, asked) => {
  write({ 'project/index.html': 'new', ...there })
  const target = { source: 'local', localArtifactDir: join(root, 'project') }
  const upload = card('b', 'upload', [], { uploadPath: join(root, 'www') })
  const result = await runner().deployExecute(order({ ...target, steps: [...steps, upload] }))
  expect(questions()).toEqual(asked)
  expect(result.warnings).toEqual(warnings)
  expect(readFileSync(join(root, 'www/index.html'), 'utf8')).toBe(asked.length > 0 ? 'old' : 'new')
})

test('only old backups of the target itself go, and each of its cards keeps as many as it should', async () => {
  const own = ['shop-20260101-0000', 'shop-20260102-0000', 'data-20260101-0000', 'shop-notes', '-rf 2']
  const others = ['shop-20260101-0001', 'blog-20260101-0000']
  write(Object.fromEntries([...own, ...others].map((name) => [`bak/${name}/x`, name])))
  write({ bashrc: 'cd() { builtin cd "$@" && ls; }' })
  vi.stubEnv('BASH_ENV', join(root, 'bashrc'))
  utimesSync(join(root, 'bak', own[0]!), 1, 1)
  const steps = [card('a', 'backup', [`mkdir -p ${root}/bak/shop-20260103-0000 ${root}/bak/data-20260103-0000`])]
  const copies = own.map((name) => `cp -a '${root}/bak/${name}/.' live/`)
  const target = { backupRoot: join(root, 'bak'), keepVersions: 1.5, steps }
  expect((await runner().deployExecute({ ...order(target), copies })).removed).toEqual([own[0]])
  expect(readdirSync(join(root, 'bak'))).toEqual(expect.arrayContaining([...own.slice(1), ...others]))
})

test('services start where the commands before them have gone', async () => {
  mkdirSync(join(root, 'srv/app/bin'), { recursive: true })
  const srv = join(root, 'srv')
  const steps = [
    card('a', 'restart', ['sh start.sh', `cd ${srv}/app`, 'cd bin && sh start.sh', 'pwd', 'sh restart.sh']),
  ]
  await runner().deployRestartExecute(order({ steps, remoteDir: srv }))
  expect(started).toEqual([
    { command: 'sh start.sh', folder: srv },
    { command: 'cd bin && sh start.sh', folder: `${srv}/app` },
    { command: 'sh restart.sh', folder: `${srv}/app/bin` },
  ])
  expect(lines('a')).toContain(`${srv}/app/bin`)
})

test('a build that fails can be mended, and the page learns how', async () => {
  write({ 'project/index.html': 'x' })
  answer = ({ detail }) => ({
    action: detail.includes('no such module') ? 'retry' : 'abort',
    input: 'touch index.html',
  })
  const target = {
    source: 'local',
    localArtifactDir: join(root, 'project'),
    localBuildCmd: 'echo no such module; exit 3',
    uploadPath: join(root, 'www'),
  }
  expect(await runner().deployExecute(order(target))).toMatchObject({ ok: true })
  expect(learnt()).toMatchObject([{ stepId: 'build', index: -1, newCmd: 'touch index.html' }])
  expect(existsSync(join(root, 'www/index.html'))).toBe(true)
})

test('a publish that ends half-way still says how to go back', async () => {
  write({ 'home/app.jar': 'old' })
  results.broken = { ok: false }
  const steps = [card('a', 'backup', ['cp app.jar saved.jar']), card('b', 'custom', ['broken'])]
  const { ok, backup } = await runner().deployExecute(order({ steps }))
  expect({ ok, backup }).toEqual({
    ok: false,
    backup: { restores: [expect.stringMatching(/^cp -pf saved-v\S+ app.jar$/)], files: [1] },
  })
  write({ 'home/app.jar': 'half' })

  expect(await runner().deployRollback(order({}), { id: 'v', restores: backup!.restores })).toMatchObject({
    ok: true,
  })
  expect(readFileSync(join(root, 'home/app.jar'), 'utf8')).toBe('old')
})

test('a publish that is stopped while its service is being looked at says so too', async () => {
  write({ 'home/app.jar': 'old' })
  llm.analyzeStepByLLM = async (command) => {
    if (command === 'health check') stop.abort('用户手动停止')
    return undefined
  }
  const steps = [card('a', 'backup', ['cp app.jar saved.jar']), card('b', 'health', ['echo starting'])]
  const result = await runner().deployExecute(order({ steps }))
  expect(result).toMatchObject({ ok: false, error: '用户手动停止，做到一半', backup: { restores: { length: 1 } } })
})

test.each([
  ['mkdir -p web/dist; echo built > web/dist/index.html', 'built'],
  ['mkdir -p web/dist admin/dist; touch web/dist/index.html admin/dist/index.html', undefined],
  ['echo nothing', undefined],
])('the template of a site is not published in the place of what was built: %s', async (localBuildCmd, published) => {
  write({ 'project/index.html': 'template' })
  utimesSync(join(root, 'project/index.html'), 1000, 1000)
  const www = join(root, 'www')
  const fields = { source: 'local', localArtifactDir: join(root, 'project'), uploadPath: www, localBuildCmd }
  const { ok } = await runner().deployExecute(order(fields))
  expect(ok).toBe(published !== undefined)
  if (published) expect(readFileSync(join(www, 'index.html'), 'utf8').trim()).toBe(published)
})

test.each([
  ['what was there before', 'conf', false],
  ['the whole project', '.', false],
  ['what this build has written', 'release', true],
])('a model alone publishes nothing but a build: %s', async (_what, pattern, isPublished) => {
  write({ 'project/conf/app.yml': 'x', 'project/src/main.c': 'x' })
  for (const name of ['conf', 'conf/app.yml']) utimesSync(join(root, 'project', name), 1000, 1000)
  llm.analyzeArtifactByLLM = async () => ({ pattern, reason: 'looks like it' })
  const www = join(root, 'www')
  const localBuildCmd = 'mkdir -p release/pkg; echo built > release/pkg/app.bin'
  const fields = { source: 'local', localArtifactDir: join(root, 'project'), uploadPath: www, localBuildCmd }
  const { ok } = await runner().deployExecute(order(fields))
  expect([ok, existsSync(www)]).toEqual([isPublished, isPublished])
})

test.each(['retry', 'skip', 'abort'] as const)(
  'what a link in a site leads to goes along only if it is wanted: %s',
  async (action) => {
    write({ 'private/keys.txt': 'secret', 'project/dist/index.html': 'x', 'project/docs/a.html': 'own' })
    symlinkSync('../../private', join(root, 'project/dist/data'))
    symlinkSync('../docs', join(root, 'project/dist/docs'))
    const www = join(root, 'www')
    answer = () => {
      if (action === 'retry') rmSync(join(root, 'project/dist/data'))
      return { action }
    }
    const fields = { source: 'local', localArtifactDir: join(root, 'project'), uploadPath: www }
    const { ok } = await runner().deployExecute(order(fields))
    const there = ['docs/a.html', 'data/keys.txt'].map((name) => existsSync(join(www, name)))
    expect([ok, ...there]).toEqual([action !== 'abort', action !== 'abort', action === 'skip'])
  },
)

test('a build that writes elsewhere does not publish what lay there before', async () => {
  write({ 'project/dist/index.html': 'stale' })
  utimesSync(join(root, 'project/dist/index.html'), 1000, 1000)
  utimesSync(join(root, 'project/dist'), 1000, 1000)
  const www = join(root, 'www')
  const fields = { source: 'local', localArtifactDir: join(root, 'project'), uploadPath: www }
  await runner().deployExecute(order({ ...fields, localBuildCmd: 'true' }))
  expect(lines('collect').join()).toContain('不是这次编译写出的')
  const localBuildCmd = 'mkdir v2; echo fresh > v2/index.html; echo 输出目录: v2'
  await runner().deployExecute(order({ ...fields, localBuildCmd }))
  expect(readFileSync(join(www, 'index.html'), 'utf8')).toBe('fresh\n')
})

test('an address that leads on to a page without text is answered', async () => {
  const server = createServer(({ url }, answer) => {
    answer.writeHead(url === '/' ? 302 : 200, { location: '/login' }).end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const steps = [card('health', 'health', [`curl -s -m 10 http://127.0.0.1:${port}/`])]
  expect(await runner().deployExecute(order({ steps }))).toEqual({ ok: true, backup: { restores: [], files: [] } })
  server.close()
})

test('what a small service uploads is asked once, and known from then on', async () => {
  write({
    'project/package.json': '{"scripts":{"start":"node server.js"}}',
    'project/server.js': 'listen()',
    'project/.git/HEAD': 'x',
  })
  const target = { source: 'local', localArtifactDir: join(root, 'project'), steps: [card('up', 'upload', [])] }
  const publish = (uploadPath: string, fields: object) =>
    runner().deployExecute(order({ ...target, uploadPath: join(root, uploadPath), ...fields }))
  answer = () => ({ action: 'retry', input: 'server.js' })
  expect((await publish('one.js', {})).ok).toBe(true)
  expect(questions()).toEqual(['没找到构建制品'])
  expect(learnt()).toMatchObject([{ stepId: 'collect', newCmd: 'server.js' }])
  events = []
  expect((await publish('two.js', { artifactPath: 'server.js' })).ok).toBe(true)
  // what this very build has written needs no sign such as a start page, also over older files
  write({ 'project/dist/index.js': 'old' })
  utimesSync(join(root, 'project/dist'), 1000, 1000)
  const built = await publish('three', { localBuildCmd: 'cat server.js > dist/index.js' })
  expect(built).toMatchObject({ ok: true })
  expect(built.warnings).toBeUndefined()
  expect((await publish('four', { artifactPath: '.' })).warnings).toBeUndefined()
  expect(questions()).toEqual([])
  expect([readFileSync(join(root, 'two.js'), 'utf8'), filesIn('three')]).toEqual([
    'listen()',
    { 'index.js': 'listen()' },
  ])
})

test.each([
  ['with a manifest', { 'project/package.json': '{"scripts":{"build":"sh style.sh"}}' }],
  ['without one', {}],
])('a site whose build makes only its styles is published whole, once its user says so: %s', async (_, manifest) => {
  const styles = { 'project/color': 'red', 'project/style.sh': 'mkdir -p css && cat color > css/site.css' }
  write({ 'project/index.html': 'page', ...styles, ...manifest })
  const publish = (uploadPath: string, fields = {}) => {
    const files = readdirSync(join(root, 'project'), { recursive: true, encoding: 'utf8' })
    for (const name of [...files, '']) utimesSync(join(root, 'project', name), 1000, 1000)
    const target = { source: 'local', localArtifactDir: join(root, 'project'), localBuildCmd: 'sh style.sh' }
    return runner().deployExecute(order({ ...target, uploadPath: join(root, uploadPath), ...fields }))
  }
  answer = () => ({ action: 'retry', input: '.' })
  expect(await publish('one')).toMatchObject({ ok: true })
  const [question] = events.filter((event) => event.type === 'question')
  expect(question).toMatchObject({ text: '这次编译没有写出网页', detail: expect.stringContaining('填 . 发布整个目录') })
  expect(question?.detail).not.toContain('没有含 index.html')
  // from now on its folder of styles is there already, and the build changes only what is in it
  const next = await publish('two', { artifactPath: '.' })
  expect([next.ok, next.warnings, questions().length]).toEqual([true, undefined, 1])
  expect(filesIn('two')).toMatchObject({ 'index.html': 'page', 'css/site.css': 'red' })
})

test('a project that has to be built is built while the question waits, and not offered as it is', async () => {
  write({
    'project/package.json': '{"scripts":{"build":"vite build"},"devDependencies":{"vite":"5"}}',
    'project/index.html': '<script type="module" src="/src/main.ts"></script>',
  })
  answer = () => {
    write({ 'project/dist/index.html': 'built' })
    // files may be dated by a slower clock
    utimesSync(join(root, 'project/dist/index.html'), new Date(), new Date(Date.now() + 1000))
    return { action: 'retry' }
  }
  const target = { source: 'local', localArtifactDir: join(root, 'project'), uploadPath: join(root, 'www') }
  expect(await runner().deployExecute(order({ ...target, steps: [card('up', 'upload', [])] }))).toMatchObject({
    ok: true,
  })
  const details = events.flatMap((event) => (event.type === 'question' ? [event.detail] : []))
  expect(details).toEqual([expect.stringMatching(/要先编译.*dist\//)])
  expect(details[0]).not.toContain('含 index.html 的目录：')
  expect(filesIn('www')).toEqual({ 'index.html': 'built' })
})

test('keys that go along into the folder of a site are named', async () => {
  write({
    'site/index.html': 'x',
    'site/.vscode/sftp.json': 'key',
    'site/.env': 'key',
    'site/api/.env': 'key',
    'site/node_modules/a/.env': 'none',
  })
  const target = { source: 'local', localArtifactDir: join(root, 'site'), uploadPath: join(root, 'www') }
  const result = await runner().deployExecute(order({ ...target, steps: [card('up', 'upload', [])] }))
  expect(result.warnings).toEqual(['上传了密钥文件 api/.env'])
})

test("nobody is asked about the links in a Python environment, which stays on its user's computer", async () => {
  write({ 'bin/python': 'program', 'project/app.py': 'listen()', 'project/venv/pyvenv.cfg': 'home = bin' })
  symlinkSync(join(root, 'bin/python'), join(root, 'project/venv/python'))
  const target = { source: 'local', localArtifactDir: join(root, 'project'), artifactPath: '.' }
  const steps = [card('up', 'upload', [])]
  await runner().deployExecute(order({ ...target, uploadPath: join(root, 'live'), steps }))
  expect(questions()).toEqual([])
  expect(lines('collect')).toContainEqual(expect.stringContaining('venv 是这台电脑的 Python 环境，不上传'))
})

test.each([
  ['installs there', 'LIVE', 'npm install --omit=dev --registry https://r.example && echo', 'there'],
  ['installs elsewhere', 'LIVE/web', 'npm ci', 'here'],
  ['installs only a tool', 'LIVE', 'npm install --global pm2', 'here'],
  ['installs nothing', 'LIVE', 'npm run migrate', 'here'],
])("a service keeps the packages for its server's system if its configuration %s", async (_, folder, command, left) => {
  write({ 'project/server.js': 'new', 'project/node_modules/a.node': 'here' })
  write({ 'live/server.js': 'old', 'live/node_modules/a.node': 'there', 'live/web/package.json': '{}' })
  const live = join(root, 'live')
  results[command] = { ok: true }
  const steps = [card('up', 'upload', []), card('in', 'update', [`cd ${folder.replace('LIVE', live)}`, command])]
  const target = { source: 'local', localArtifactDir: join(root, 'project'), artifactPath: '.', uploadPath: live }
  expect(await runner().deployExecute(order({ ...target, steps }))).toMatchObject({ ok: true })
  expect(filesIn('live')).toMatchObject({ 'server.js': 'new', 'node_modules/a.node': left })
})

test('a project whose folder has gone is told of before anything else, and not taken for one that was not built', async () => {
  const localArtifactDir = join(root, 'moved')
  const target = { source: 'local', localArtifactDir, localBuildCmd: 'make', steps: [card('up', 'upload', [])] }
  const result = await runner().deployExecute(order(target))
  expect(result).toEqual({ ok: false, error: expect.stringContaining(`没有项目目录 ${localArtifactDir}`) })
  expect([questions(), typed]).toEqual([[], []])
})

test('a home folder is never uploaded whole', async () => {
  write({ 'person/index.html': 'x', 'person/.ssh/id': 'key' })
  vi.stubEnv('HOME', join(root, 'person'))
  answer = () => ({ action: questions().length > 1 ? 'abort' : 'retry', input: '.' })
  const target = { source: 'local', localArtifactDir: join(root, 'person'), uploadPath: join(root, 'www') }
  expect(await runner().deployExecute(order({ ...target, steps: [card('up', 'upload', [])] }))).toMatchObject({
    ok: false,
  })
  expect(questions()).toEqual(['没找到构建制品', '没找到构建制品'])
  expect(existsSync(join(root, 'www'))).toBe(false)
})

test('a build that never stops printing drowns nobody', async () => {
  write({ 'project/index.html': 'x' })
  const localBuildCmd = 'touch index.html && seq 300000'
  const target = {
    source: 'local',
    localArtifactDir: join(root, 'project'),
    localBuildCmd,
    uploadPath: join(root, 'www'),
  }
  expect(await runner().deployExecute(order(target))).toMatchObject({ ok: true })
  expect(lines('build').length).toBeLessThan(20_000)
  expect(lines('build').slice(-200)).toEqual(Array.from({ length: 200 }, (_, at) => String(299_801 + at)))
})

test('a stop ends the run before its next command, and leaves no session', async () => {
  results.first = {
    get output() {
      stop.abort('用户手动停止')
      return ''
    },
  }
  const steps = [card('a', 'custom', ['first', 'second'])]
  expect(await runner().deployExecute(order({ steps }))).toEqual({ ok: false, error: '用户手动停止，做到一半' })
  expect(typed).toEqual(['first'])
  expect(openSessions).toBe(0)
  expect(events.slice(-2)).toEqual([
    { type: 'step', key: 'a', status: 'fail' },
    { type: 'done', ok: false, error: '用户手动停止，做到一半' },
  ])
})

test('a rollback asks when something does not come back, and needs something to bring back', async () => {
  const version = { id: 'v1', restores: ['cp none live'] }
  expect(await runner().deployRollback(order({}), version)).toMatchObject({ ok: false, isBackupGone: true })
  write({ 'home/saved/x': 'old', 'home/live': 'in the way' })
  const restores = ['cp -r saved nowhere/live']
  expect(await runner().deployRollback(order({}), { ...version, restores })).toEqual({
    ok: false,
    error: '用户中止：还原失败',
  })
  expect(questions()).toEqual(['还原命令执行失败'])
  const { error } = await runner().deployRollback(order({}), { ...version, restores: [] })
  expect(error).toMatch(/^这一版没有可以还原的备份/)
  expect(openSessions).toBe(0)
})

test('what a rollback replaces by a pattern can come back as well', async () => {
  const old = { 'a.jar': 'old', 'b.jar': 'old', conf: 'old' }
  const writeApp = (text: string) =>
    write(Object.fromEntries(Object.keys(old).map((name) => [`home/app/${name}`, text])))
  writeApp('old')
  write({ 'home/bak/mine': '' })
  const { backup } = await runner().deployExecute(order({ steps: [card('a', 'backup', ['cp app/*.jar bak/'])] }))
  writeApp('new')
  const back = await runner().deployRollback(order({}), { id: 'v', ...backup! })
  expect(filesIn('home/app')).toEqual({ ...old, conf: 'new' })
  await runner().deployRollback(order({}), { id: 'v', ...back.backup! })
  expect([filesIn('home/app'), questions()]).toEqual([{ 'a.jar': 'new', 'b.jar': 'new', conf: 'new' }, []])
})

test('a copy that was moved back, since the disk is full, is told to be gone', async () => {
  write({ 'home/old/site-1/page': 'old', 'home/live/page': 'new' })
  const version = { id: 'v1', restores: ['cp -af ~/old/site-1/. ~/live/'] }
  const output = 'cp: error writing: No space left on device'
  results['cd ~ && cp -af ~/old/site-1/. ~/live/'] = { ok: false, output }
  expect(await runner().deployRollback(order({}), version)).toMatchObject({ ok: true, removed: ['old/site-1'] })
  expect([filesIn('home/live'), questions()]).toEqual([{ page: 'old' }, []])
})
