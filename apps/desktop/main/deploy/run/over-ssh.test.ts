import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import type { DeployProgressEvent, DeployRunEnd } from '@kelvaron/shared'
import { beforeAll, expect, type TestContext, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import { freePort } from '../../../test/support/free-port.ts'
import { waitFor } from '../../../test/support/wait-for.ts'
import { card, isLine, runsOn, write } from './runs.test-support.ts'

beforeAll(() => void vi.spyOn(console, 'log').mockImplementation(() => undefined))

/** A server of its own for each test, and the engine in front of it. */
async function scene(
  { onTestFinished }: TestContext,
  watch: (event: DeployProgressEvent, stage: DeployStage, run: DeployStage['run']) => void = () => {},
  ...options: Parameters<typeof DeployStage.open>
) {
  const stage = await DeployStage.open(...options)
  onTestFinished(() => stage.close())
  const onServer = (name: string) => join(stage.host.home, name)
  const runs = runsOn(stage, (event, run) => watch(event, stage, run))
  return { stage, onServer, project: onServer('../project'), ...runs }
}

/** Each file with its text and its rights. */
function tree(folder: string): Record<string, string> {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  return Object.fromEntries(
    files.map((entry) => {
      const file = join(entry.parentPath, entry.name)
      return [file.slice(folder.length + 1), `${statSync(file).mode.toString(8)} ${readFileSync(file, 'utf8')}`]
    }),
  )
}

test.concurrent('a static site goes up twice and back twice, every file as it was', async (context) => {
  const { stage, onServer, project, publish, goBack } = await scene(context)
  const versions = [
    { '.htaccess': 'v0', 'index.html': 'v0', 'css/a b.css': 'v0', 'css/deep/x.css': 'v0', "it's.txt": 'v0' },
    { '.htaccess': 'v1', 'index.html': 'v1', 'css/a b.css': 'v1', 'js/new.js': 'v1' },
    { '.htaccess': 'v2', 'index.html': 'v2', 'css/deep/x.css': 'v2' },
  ] as const
  const live = onServer('my site')
  write(live, versions[0])
  chmodSync(join(live, "it's.txt"), 0o640)
  const before = tree(live)
  const target = {
    localArtifactDir: project,
    steps: [
      card('backup', { srcDir: live, backupRoot: '~/old versions', mode: 'move', scope: 'all' }),
      card('upload', { dest: '~/my site' }),
      card('health', { url: '' }),
      card('gc', { root: '~/old versions', mode: 'count', count: 5 }),
    ],
  }
  const results: DeployRunEnd[] = []
  for (const files of versions.slice(1)) {
    rmSync(project, { recursive: true, force: true })
    write(project, Object.fromEntries(Object.entries(files).map(([name, text]) => [`dist/${name}`, text])))
    results.push(await publish(target))
    expect(results.at(-1)).toMatchObject({ ok: true, backup: { restores: { length: 1 } } })
    expect(tree(live)).toEqual(tree(join(project, 'dist')))
  }
  const second = tree(live)

  expect(await goBack(target, results[1]!)).toMatchObject({ ok: true })
  const first = tree(live)
  expect(first).toMatchObject({
    '.htaccess': expect.stringContaining('v1'),
    'index.html': expect.stringContaining('v1'),
    'js/new.js': expect.stringContaining('v1'),
  })
  expect(Object.keys(first).sort()).toEqual([...new Set([...Object.keys(versions[1]), ...Object.keys(second)])].sort())

  expect(await goBack(target, results[0]!)).toMatchObject({ ok: true })
  expect(tree(live)).toMatchObject(before)
  expect(stage.questions()).toEqual([])
})

test.concurrent('the copy of a folder that has not changed for long is not the first to be cleaned up', async (context) => {
  const { onServer, project, publish, goBack } = await scene(context)
  write(project, { 'index.html': 'new' })
  write(onServer('site'), { 'index.html': 'old' })
  write(onServer('bak'), { 'earlier/index.html': '' })
  utimesSync(onServer('site'), 1_000_000, 1_000_000)
  const target = {
    localArtifactDir: project,
    steps: [
      card('backup', { srcDir: onServer('site'), backupRoot: '~/bak', mode: 'copy', scope: 'all' }),
      card('upload', { dest: '~/site' }),
      card('gc', { root: '~/bak', mode: 'count', count: 1 }),
    ],
  }
  expect(await goBack(target, await publish(target))).toMatchObject({ ok: true })
  expect(readFileSync(onServer('site/index.html'), 'utf8')).toBe('old')
})

test.concurrent('a password that is missing is asked for before the build, hidden, and serves the upload too', async (context) => {
  const login = { sshPasswordEnc: undefined }
  const { stage, onServer, project, publish } = await scene(context, undefined, { refusesKey: true }, login)
  write(project, { 'page.html': 'new' })
  const asked: unknown[] = []
  stage.answer = ({ reply }) => {
    asked.push([reply, readdirSync(project)])
    return { action: 'retry', input: stage.host.password }
  }
  const localBuildCmd = 'mkdir dist && cp page.html dist/index.html'
  const steps = [card('upload', { dest: '~/site' })]
  expect(await publish({ localArtifactDir: project, localBuildCmd, steps })).toMatchObject({ ok: true })
  expect(asked).toEqual([['secret', ['page.html']]])
  expect(readFileSync(onServer('site/index.html'), 'utf8')).toBe('new')
})

test.concurrent('an archive is unpacked over a home folder, whose keys are left alone on the way back', async (context) => {
  const { stage, onServer, project, publish, goBack } = await scene(context)
  write(project, { 'dist/site.zip': 'new' })
  write(onServer('site'), {
    'index.html': 'old',
    '.next/id': 'old',
    '.ssh/key': 'old',
    'bak/earlier/index.html': 'older',
  })
  const files = ['index.html', '.next/id', '.ssh/key']
  const steps = [
    // the backups lie inside the folder that they save, for all visitors
    card('backup', { srcDir: '~/site', backupRoot: '~/site/bak', mode: 'move', scope: 'all' }),
    card('upload', { dest: '~/site/site.zip' }),
    card('update', { dir: '~/site', cmdsText: files.map((file) => `cat site.zip > ${file}`).join('\n') }),
  ]
  stage.answer = ({ text }) => ({ action: text === '备份会放在网站目录里' ? 'skip' : 'abort' })
  const published = await publish({ localArtifactDir: project, steps })
  const texts = () => [...files, 'bak/earlier/index.html'].map((file) => readFileSync(onServer(`site/${file}`), 'utf8'))
  expect(texts()).toEqual(['new', 'new', 'new', 'older'])
  expect(await goBack({}, published)).toMatchObject({ ok: true })
  expect(texts()).toEqual(['old', 'old', 'new', 'older'])
})

test.concurrent('an archive whose files are there already is asked about once, with the command that overwrites them', async (context) => {
  const rc = `unzip() { [ "$1" = -o ] || read -rp 'replace a.html? [y]es, [n]o, [A]ll, [N]one, [r]ename: '; }`
  const { stage, onServer, publish } = await scene(context, undefined, { rc })
  write(onServer('site'), { 'a.html': 'old' })
  stage.answer = ({ draft = '' }) => ({ action: 'retry', input: draft })
  const steps = [card('update', { dir: '~/site', cmdsText: 'unzip site.zip' })]
  expect(await publish({ steps, source: 'none' })).toMatchObject({ ok: true })
  expect(stage.asked()).toMatchObject([{ draft: 'unzip -o site.zip', detail: expect.not.stringContaining('跳过继续') }])
  expect(stage.events).toContainEqual(expect.objectContaining({ newCmd: 'unzip -o site.zip' }))
})

test.concurrent('old files come back where the new version has folders and links, and no link is followed', async (context) => {
  const { stage, onServer, project, publish, goBack } = await scene(context)
  const old = { about: 'old', 'blog/index.html': 'old', 'conf.yml': 'old' }
  write(onServer('site'), old)
  write(onServer('shared'), { 'conf.yml': 'shared' })
  write(project, { 'dist/index.html': 'new', 'dist/about/index.html': 'new', 'dist/blog': 'new' })
  const steps = [
    card('backup', { srcDir: '~/site', backupRoot: '~/bak', mode: 'move', scope: 'all' }),
    card('upload', { dest: '~/site' }),
    card('update', { dir: '~/site', cmdsText: 'ln -s ../shared/conf.yml conf.yml' }),
  ]
  const published = await publish({ localArtifactDir: project, steps })
  expect(await goBack({}, published)).toMatchObject({ ok: true })
  for (const [name, text] of Object.entries(old)) expect(readFileSync(onServer(`site/${name}`), 'utf8')).toBe(text)
  expect(readFileSync(onServer('shared/conf.yml'), 'utf8')).toBe('shared')
  expect(stage.questions()).toEqual([])
})

test.concurrent('a Node service is replaced, answers, and comes back in its old version', async (context) => {
  const { stage, onServer, project, publish, goBack } = await scene(context)
  const port = await freePort()
  const service = (version: string) =>
    `require('http').createServer((_, answer) => answer.end('{"status":"UP","version":"${version}"}')).listen(${port})`
  const start = `[ -f pid ] && kill $(cat pid); sleep 0.2\n'${process.execPath}' server.js & echo $! > pid\nwait`
  write(onServer('app'), { 'server.js': service('v0'), 'start.sh': start })
  write(project, { 'dist/index.html': '', 'dist/server.js': service('v1') })
  const target = {
    localArtifactDir: project,
    steps: [
      card('backup', {
        srcDir: onServer('app'),
        backupRoot: '~/bak',
        scope: 'files',
        files: 'server.js',
        mode: 'copy',
      }),
      card('upload', { dest: '~/app' }),
      card('restart', { dir: '~/app', cmdsText: 'sh start.sh', waitSec: 30 }),
      card('health', { url: `http://127.0.0.1:${port}/health?a=1&b=2`, expect: 'UP' }),
    ],
  }
  const version = async () => ((await (await fetch(`http://127.0.0.1:${port}`)).json()) as { version: string }).version
  const published = await publish(target)
  expect(published).toMatchObject({ ok: true })
  // the service runs in the foreground of a login that has ended
  expect(await version()).toBe('v1')
  expect(await goBack(target, published)).toMatchObject({ ok: true })
  expect(await version()).toBe('v0')
  expect(stage.questions()).toEqual([])
})

test.concurrent('a Java archive is put in the place of the old one and found by its process', async (context) => {
  const { stage, onServer, project, publish, goBack } = await scene(context)
  const name = `shop-${process.pid}.jar`
  write(onServer('srv'), { [name]: 'echo v0; sleep 60', java: 'exec sh "$2"' })
  write(project, { 'pom.xml': '', [`target/${name}`]: 'echo v1; sleep 60' })
  const target = {
    localArtifactDir: project,
    localBuildCmd: 'echo BUILD SUCCESS',
    remoteDir: onServer('srv'),
    steps: [
      {
        ...card('backup', {}),
        params: undefined,
        commands: [`cd ${onServer('srv')}`, 'mkdir bak', `cp ${name} bak/${name}`],
      },
      card('upload', { dest: `~/srv/${name}` }),
      card('restart', { cmdsText: `pkill -f '[s]${name.slice(1)}'\nnohup sh java -jar ${name} > log 2>&1 &` }),
    ],
  }
  const published = await publish(target)
  expect(published).toMatchObject({
    ok: true,
    backup: { restores: [expect.stringContaining(`bak/shop-${process.pid}-v`)] },
  })
  await waitFor(() => readFileSync(onServer('srv/log'), 'utf8').endsWith('v1\n'), 'the new version')
  expect(await goBack(target, published)).toMatchObject({ ok: true })
  await waitFor(() => readFileSync(onServer('srv/log'), 'utf8').endsWith('v0\n'), 'the old version')
  expect(stage.questions()).toEqual([])
})

test.concurrent('a login that fails is heard of before the build, and its reason at the end', async (context) => {
  const { stage, onServer, project, publish } = await scene(context, undefined, {}, { sshPasswordEnc: 'wrong' })
  write(project, { 'index.html': '' })
  const steps = [card('upload', { dest: '~/site' })]
  expect(await publish({ localArtifactDir: project, localBuildCmd: 'touch built', steps })).toMatchObject({
    ok: false,
    error: expect.stringContaining('密码可能不对'),
  })
  expect(stage.questions()).toEqual(['登录服务器失败'])
  expect(existsSync(onServer('../project/built'))).toBe(false)
})

test.concurrent('of two services the first is not held up by the health that needs both', async (context) => {
  const { stage, onServer, restart } = await scene(context)
  const port = await freePort()
  const server = `require('http').createServer((_, answer) => answer.end('{"status":"UP"}')).listen(${port})`
  const files = { 'start-worker.sh': 'sleep 60 &', 'start-web.sh': `'${process.execPath}' server.js &` }
  write(onServer('app'), { ...files, 'server.js': server })
  const steps = [
    card('restart', { dir: '~/app', cmdsText: 'sh start-worker.sh\nsh start-web.sh', waitSec: 30 }),
    card('health', { url: `http://127.0.0.1:${port}`, expect: 'UP' }),
  ]
  expect(await restart({ steps, source: 'none' })).toMatchObject({ ok: true })
  expect(stage.questions()).toEqual([])
})

test.concurrent('without a health address, a start that nobody can see is no plain success', async (context) => {
  const { restart } = await scene(context)
  const start = (cmdsText: string) => restart({ steps: [card('restart', { cmdsText })], source: 'none' })
  const isUnseen = { ok: true, warnings: ['没有健康检查，请自己确认服务正常'] }
  expect(await start('true || pm2 restart app')).toEqual(isUnseen)
  expect(await start('sleep 60 &')).toEqual({ ok: true })
})

test.concurrent('a restart runs what starts and checks, and nothing else', async (context) => {
  const { stage, onServer, restart } = await scene(context)
  const steps = [
    card('backup', { srcDir: '~/app', backupRoot: '~/bak', mode: 'move', scope: 'all' }),
    card('restart', { dir: '~/app', cmdsText: 'sh restart.sh\ncat up\necho $(cat up) >> seen' }),
    { ...card('custom', {}), commands: ['echo custom >> seen'], params: undefined },
  ]
  write(onServer('app'), { 'restart.sh': 'echo started > up' })
  expect(await restart({ steps, source: 'none' })).toMatchObject({ ok: true })
  expect(readFileSync(onServer('app/seen'), 'utf8')).toBe('started\ncustom\n')
  expect(stage.events).toContainEqual({ type: 'line', key: 'st_restart', line: 'started' })
})

test.concurrent('a connection that is cut while files move never lets the upload begin unasked', async (context) => {
  const { stage, onServer, project, publish } = await scene(context)
  write(onServer('app'), { 'index.html': 'old' })
  write(project, { 'index.html': 'new' })
  const steps = [
    { ...card('backup', {}), params: undefined, commands: ['mkdir -p bak', 'touch begun; sleep 3; mv app/* bak/'] },
    card('upload', { dest: '~/app' }),
  ]
  const publishing = publish({ localArtifactDir: project, steps })
  await waitFor(() => existsSync(onServer('begun')), 'the backup')
  stage.host.drop()
  expect(await publishing).toEqual({ ok: false, error: '用户中止：步骤「backup」失败' })
  expect(stage.questions()).toEqual(['步骤「backup」没有备份完整'])
  // the move goes on without its connection, and that is waited for
  expect(readFileSync(onServer('bak/index.html'), 'utf8')).toBe('old')
  expect(existsSync(onServer('app/index.html'))).toBe(false)
})

const isStep = (event: DeployProgressEvent, key: string) => event.type === 'step' && event.key === key

test.concurrent.for([
  ['build', (event: DeployProgressEvent) => isStep(event, 'build')],
  ['command', (event: DeployProgressEvent) => isLine(event, '$ sleep')],
  ['upload', (event: DeployProgressEvent) => isStep(event, 'st_upload')],
  ['service', (event: DeployProgressEvent) => isLine(event, '$ sh start.sh')],
] as const)('a stop during the %s ends the run and leaves no login', async ([what, isReached], context) => {
  const { onServer, project, publish } = await scene(context, (event, _stage, run) => {
    if (isReached(event)) setTimeout(() => run.stop(), 100)
  })
  write(project, { 'index.html': 'new' })
  write(onServer('app'), { 'start.sh': 'sleep 60' })
  const steps = [
    // a short one would be over before the stop gets there, and named
    { ...card('custom', {}), params: undefined, commands: [`sleep ${what === 'command' ? 60 : 0.3}`] },
    card('upload', { dest: '~/app' }),
    card('restart', { dir: '~/app', cmdsText: 'sh start.sh' }),
  ]
  const result = await publish({ localArtifactDir: project, localBuildCmd: 'sleep 0.3; touch index.html', steps })
  // a start that has been typed by then goes on, and is named
  const end = what === 'service' ? /^用户手动停止(?:。.*：sh start\.sh)?$/ : /^用户手动停止$/
  expect(result).toEqual({ ok: false, error: expect.stringMatching(end) })
})

test.concurrent('a stop while the old files move still says how to get them back', async (context) => {
  const { onServer, project, publish, goBack } = await scene(context, (event, _stage, run) => {
    const hasMoved = () => !existsSync(onServer('site/index.html'))
    if (isLine(event, '$ mv')) void waitFor(hasMoved, 'the old files elsewhere').then(() => run.stop())
  })
  write(project, { 'index.html': 'new' })
  write(onServer('site'), { 'index.html': 'old' })
  const steps = [card('backup', { srcDir: '~/site', backupRoot: '~/bak', mode: 'move', scope: 'all' })]
  const result = await publish({ localArtifactDir: project, steps })
  expect(result).toMatchObject({ ok: false, error: '用户手动停止' })
  expect(await goBack({}, result)).toMatchObject({ ok: true })
  expect(readFileSync(onServer('site/index.html'), 'utf8')).toBe('old')
})

test.concurrent.for([1, 2, 3, 4, 5, 6, 7])(
  'a publish whose connection is cut at place %i comes to its end, and the old version back',
  async (place, context) => {
    let count = 0
    const { stage, onServer, project, publish, goBack } = await scene(context, (event, { host }) => {
      if ((isLine(event, '$') || isLine(event, '（目录制品')) && ++count === place) setTimeout(() => host.drop(), 40)
    })
    stage.answer = ({ draft = '' }) => ({ action: 'retry', input: draft })
    const old = { 'index.html': 'old', 'css/a.css': 'old' }
    write(onServer('site'), old)
    write(project, { 'dist/index.html': 'new', 'dist/css/a.css': 'new' })
    const target = {
      localArtifactDir: project,
      steps: [
        card('backup', { srcDir: onServer('site'), backupRoot: '~/bak', mode: 'move', scope: 'all' }),
        card('upload', { dest: '~/site' }),
        card('update', { dir: '~/site', cmdsText: 'cat index.html > built' }),
        card('gc', { root: '~/bak', mode: 'count', count: 5 }),
      ],
    }
    const published = await publish(target)
    expect(published).toMatchObject({ ok: true })
    const texts = () =>
      ['index.html', 'css/a.css', 'built'].map((name) => readFileSync(onServer(`site/${name}`), 'utf8'))
    expect(texts()).toEqual(['new', 'new', 'new'])
    expect(await goBack(target, published)).toMatchObject({ ok: true })
    expect(texts()).toEqual(['old', 'old', 'new'])
  },
)
