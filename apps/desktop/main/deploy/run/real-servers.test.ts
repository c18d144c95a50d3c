import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import { join } from 'node:path'
import type { DeployProgressEvent } from '@kelvaron/shared'
import { afterAll, beforeAll, expect, type TestContext, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import { freePort } from '../../../test/support/free-port.ts'
import type { AccountKind } from '../../../test/support/real-server/accounts.ts'
import { canMakeUsers, canServe, RealServer } from '../../../test/support/real-server/real-server.ts'
import { lostSince, snapshot } from '../../../test/support/real-server/snapshot.ts'
import { waitFor } from '../../../test/support/wait-for.ts'
import { environmentOf, runningPrograms } from '../../kit/running-programs.ts'
import { card, isLine, runsOn, write } from './runs.test-support.ts'

let server: RealServer
beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  if (canServe('bash')) server = await RealServer.start()
})
afterAll(() => server?.stop())

/** A site with its backups beside those of others, and a new version of it on this computer. */
async function scene(
  kind: AccountKind,
  { skip, onTestFinished }: TestContext,
  mode: 'move' | 'copy' = 'move',
  watch = (_event: DeployProgressEvent) => {},
) {
  skip(!canServe(kind), 'its shell is not installed')
  const stage = DeployStage.at(await server.account(kind))
  onTestFinished(() => stage.close())
  const { home, line } = stage.host
  const project = join(server.temporary, stage.host.user)
  write(project, { 'dist/index.html': 'site, new\n', 'dist/new.html': 'new\n' })
  // the connection is lost shortly after so many things have been done on the server
  const cut = { countdown: 0 }
  const isWork = (event: DeployProgressEvent) => isLine(event, '$') || isLine(event, '（目录制品')
  const runs = runsOn(stage, (event) => {
    watch(event)
    if (isWork(event) && --cut.countdown === 0) setTimeout(() => line.cut(), 30)
  })
  const target = {
    localArtifactDir: project,
    steps: [
      card('backup', { srcDir: '~/site', backupRoot: '~/backups', mode, scope: 'all', prefix: 'site' }),
      card('upload', { dest: '~/site' }),
      card('update', { dir: '~/site', cmdsText: 'MARK=done\necho $MARK > mark' }),
      card('gc', { root: '~/backups', mode: 'count', count: 1, prefix: 'site' }),
    ],
  }
  const read = (name: string) => readFileSync(join(home, name), 'utf8')
  return { ...runs, stage, home, target, cut, read }
}

const kinds = ['bash', 'rhel', 'zsh', 'dash', 'ash', 'latin'] as const

test.concurrent.for([1, 2, 3, 4, 5, 6, 7, 8])(
  'a publish and the way back, both cut at place %i, lose nothing and come to their end, or say why not',
  async (place, context) => {
    const kind = kinds[place % kinds.length]!
    const { stage, home, target, cut, read, publish, goBack } = await scene(kind, context, place % 2 ? 'move' : 'copy')
    // a user who presses Enter at whatever is proposed
    stage.answer = ({ draft = '' }) => ({ action: 'retry', input: draft })
    const before = snapshot(home)
    cut.countdown = place
    const published = await publish(target)
    if (published.ok) expect([read('site/index.html'), read('site/mark')]).toEqual(['site, new\n', 'done\n'])
    // in the moment between a command and the note of what it has set
    else expect(published.error).toContain('当时在执行「MARK=done」')
    expect(lostSince(before, home)).toEqual([])

    writeFileSync(join(home, 'site/index.html'), 'changed since\n')
    const later = snapshot(home)
    cut.countdown = 1
    expect(await goBack(target, published)).toMatchObject({ ok: true })
    expect(read('site/index.html')).toBe('site, live\n')
    expect([...lostSince(before, home), ...lostSince(later, home)]).toEqual([])
  },
)

test.concurrent.for([
  ['upload', '（目录制品'],
  ['command', '$ sleep'],
  ['start', 'begun'],
] as const)(
  'a line that is away for a while during the %s is waited for, and nobody is asked',
  async ([, begin], context) => {
    let isOver = false
    const { stage, home, target, read, publish } = await scene('bash', context, 'copy', (event) => {
      if (isOver || !isLine(event, begin)) return
      isOver = true
      setTimeout(() => void stage.host.line.goAway(8000), 500)
    })
    write(target.localArtifactDir, { 'dist/photo.raw': 'x'.repeat(2_000_000) })
    stage.host.line.bytesPerSecond = 1_000_000
    writeFileSync(join(home, 'service/start-web.sh'), '#!/bin/sh\necho begun\nsleep 3\nsleep 600 &\n', { mode: 0o755 })
    const steps = [
      ...target.steps.slice(0, 2),
      card('update', { dir: '~/service', cmdsText: 'MARK=done\nsleep 3\necho $MARK > mark' }),
      card('restart', { dir: '~/service', cmdsText: './start-web.sh' }),
    ]
    expect(await publish({ ...target, steps })).toMatchObject({ ok: true })
    expect([read('service/mark'), stage.questions()]).toEqual(['done\n', []])
  },
)

test.concurrent.for(['~/new/shop', '~/new/shop/shop.jar'])(
  'the first file of a service gets into its folder, which nobody has made yet: %s',
  async (dest, context) => {
    const { stage, target, read, publish } = await scene('dash', context)
    write(target.localArtifactDir, { 'shop.jar': 'the shop' })
    const backup = card('backup', { srcDir: '~/new/shop', backupRoot: '~/backups', mode: 'copy', scope: 'all' })
    const steps = [
      backup,
      card('upload', { dest }),
      card('restart', { dir: '~/new/shop/', cmdsText: 'cat shop.jar >started' }),
    ]
    const published = await publish({ ...target, artifactPath: 'shop.jar', steps })
    // there was nothing to save, so nothing is missing either
    expect([published.ok, published.warnings, stage.questions()]).toEqual([true, undefined, []])
    expect(read('new/shop/started')).toBe('the shop')
  },
)

test.concurrent('a publish over a slow line takes its time and asks nothing', async (context) => {
  const { stage, home, target, publish } = await scene('bash', context)
  write(target.localArtifactDir, { 'dist/photo.raw': 'x'.repeat(200_000) })
  stage.host.line.bytesPerSecond = 20_000
  expect(await publish(target)).toMatchObject({ ok: true })
  expect(statSync(join(home, 'site/photo.raw')).size).toBe(200_000)
  expect(stage.questions()).toEqual([])
})

test.concurrent.for([1, 2, 3, 4])(
  'a restart that is cut at place %i starts the service with all that was prepared for it, or not at all',
  async (place, context) => {
    const { stage, home, cut, read, restart } = await scene(kinds[place]!, context)
    stage.answer = ({ draft = '' }) => ({ action: 'retry', input: draft })
    const before = snapshot(home)
    cut.countdown = place
    const cmdsText = 'export MODE=production\n. venv/bin/activate\n./start.sh'
    const { ok, error } = await restart({ steps: [card('restart', { dir: '~/service', cmdsText })] })
    if (ok) expect(read('service/started')).toBe(`${stage.host.user} production worker of the environment\n`)
    else {
      expect(error).toContain('接不回原来的位置')
      expect(existsSync(join(home, 'service/started'))).toBe(false)
    }
    expect(lostSince(before, home)).toEqual([])
  },
)

test.concurrent.for(['bash', 'zsh', 'dash', 'ash'] as const)(
  '%s: the card after a service in the foreground runs where that was started',
  async (kind, context) => {
    const { stage, home, read, restart } = await scene(kind, context)
    const serve = '#!/bin/sh\ndate "+%F %T Listening on 80"\nexec sleep 600\n'
    writeFileSync(join(home, 'service/start-web.sh'), serve, { mode: 0o755 })
    // its log doesn't say that the server is eight hours behind
    const cmdsText = 'export MODE=production TZ=there+8\n. venv/bin/activate\n./start-web.sh'
    const steps = [
      card('restart', { dir: '~/service', cmdsText }),
      { ...card('custom', {}), commands: ['echo "$MODE $(worker)" > seen'], params: undefined },
    ]
    expect(await restart({ steps })).toMatchObject({ ok: true })
    expect(read('service/seen')).toBe('production worker of the environment\n')
    expect(stage.questions()).toEqual([])
  },
)

/** Each request is a line of its log, as with most services. It takes keys and ends with them, as a development server does. */
const SERVICE = `
  if (process.stdin.isTTY) process.stdin.on('end', process.exit).resume()
  require('node:fs').appendFileSync(__dirname + '/starts', 'once')
  const answer = (_, response) => console.error('request') ?? response.end('{"status":"UP"}')
  require('node:http').createServer(answer).listen(Number(process.argv[2]), '127.0.0.1')`

test.concurrent.for([
  ['zsh', 'serve'],
  ['ash', 'serve &'],
  ['rhel', 'mkdir -p logs; cd logs && serve # in front'],
  ['dash', 'serve >own.log &'],
  ['latin', 'nohup serve &'],
  ['bash', 'while true; do serve; sleep 1; done'],
  ['bash', 'sh start.sh', 'serve'],
  ['dash', './start.sh &', 'serve'],
  ['zsh', './start.sh on', 'start() {\n  pgrep -f "$PWD" || serve &\n}\ncase $1 in on) start;; *) echo "on?";; esac'],
  ['rhel', 'sh start.sh', 'serve &\ntouch ~/service/app.log\ntail -f ~/service/app.log'],
  ['ash', 'sh start.sh', 'nohup serve >own.log 2>&1 &\ntail -f ~/service/own.log'],
] as const)(
  '%s: what “%s” has started once serves on after the login, and nobody is asked',
  async ([kind, typed, script = ''], context) => {
    const { stage, home, read, restart } = await scene(kind, context)
    const port = await freePort()
    const fill = (text: string) => text.replace('serve', `${process.execPath} ~/service/server.js ${port}`)
    write(home, { 'service/server.js': SERVICE })
    writeFileSync(join(home, 'service/start.sh'), `#!/bin/sh\n${fill(script)}\n`, { mode: 0o755 })
    const url = `http://127.0.0.1:${port}/`
    const steps = [card('restart', { dir: '~/service', cmdsText: fill(typed) }), card('health', { url })]
    expect(await restart({ steps })).toEqual({ ok: true })
    for (let time = 0; time < 3; time++) expect(await (await fetch(url)).json()).toEqual({ status: 'UP' })
    expect([read('service/starts'), stage.questions()]).toEqual(['once', []])
    const tails = (await runningPrograms()).filter(({ command }) => command[0] === 'tail')
    const homes = await Promise.all(tails.map(async ({ pid }) => (await environmentOf(pid))?.HOME))
    expect(homes).not.toContain(home)
  },
)

test.concurrent('a long job is seen to its end, also while the old service answers', async (context) => {
  const { stage, home, read, restart } = await scene('bash', context)
  const port = await freePort()
  const old = createServer((_, response) => response.end('{"status":"UP"}')).listen(port, '127.0.0.1')
  context.onTestFinished(() => void old.close())
  writeFileSync(join(home, 'service/migrate'), '#!/bin/sh\nsleep 13\necho done >~/migrated\n', { mode: 0o755 })
  const steps = [
    card('restart', { dir: '~/service', cmdsText: './migrate' }),
    card('health', { url: `http://127.0.0.1:${port}/` }),
  ]
  expect(await restart({ steps })).toEqual({ ok: true })
  expect([read('migrated'), stage.questions()]).toEqual(['done\n', []])
})

test.concurrent.for(['start.sh', 'go.sh'])(
  '%s has more to do once the service is up, and is seen to its end',
  async (script, context) => {
    const { stage, home, read, restart } = await scene('bash', context)
    const port = await freePort()
    const text = `nohup ${process.execPath} server.js ${port} >own.log 2>&1 &\nsleep 30\necho over >over\n`
    write(home, { 'service/server.js': SERVICE, [`service/${script}`]: text })
    const url = `http://127.0.0.1:${port}/`
    const steps = [card('restart', { dir: '~/service', cmdsText: `sh ${script}` }), card('health', { url })]
    expect(await restart({ steps })).toEqual({ ok: true })
    expect([read('service/over'), stage.questions()]).toEqual(['over\n', []])
  },
)

const commands = (...lines: string[]) => ({ ...card('custom', {}), commands: lines, params: undefined })
/** Leads into a home of its own, as `sudo -iu app` and `docker exec` do. */
const INSIDE = 'env HOME=$HOME/service '

test.concurrent.for([
  ['zsh', 'zsh -f'],
  ['ash', 'sh'],
] as const)(
  '%s: behind commands of another user the copies of the site are still found, unless more of his follow',
  async ([kind, shell], context) => {
    const { stage, target, read, publish } = await scene(kind, context, 'copy')
    const [backup, upload, , cleanUp] = target.steps
    const health = { ...commands('echo ok'), id: 'st_health', kind: 'health' } as const
    const steps = [backup!, upload!, commands(INSIDE + shell, 'sleep 60 &'), cleanUp!, health]
    const { backup: first } = await publish({ ...target, steps: steps.slice(0, 2) })
    const { removed } = await publish({ ...target, steps }, { copies: first!.restores })
    expect(removed).toEqual([expect.stringMatching(/^site-20/)])
    expect(first!.restores[0]).toContain(removed![0])
    // then more copies stay than needed, and that is worth no question
    const published = await publish({ ...target, steps: [...steps, commands('echo $HOME >~/seen')] })
    expect(published).toMatchObject({ ok: true, warnings: [expect.stringContaining('清理没有完成')] })
    expect(read('service/seen')).toMatch(/service\n$/)
    expect(stage.questions()).toEqual([])
  },
)

test.concurrent('a copy that another user has made of his own site is none of what the upload replaces', async (context) => {
  const { stage, home, target, publish } = await scene('bash', context, 'copy')
  write(home, { 'service/site/index.html': 'of the service\n' })
  const before = snapshot(home)
  const published = await publish({ ...target, steps: [commands(`${INSIDE}sh`, 'echo stopped'), ...target.steps] })
  expect(stage.questions()).toEqual(['要覆盖的文件没有备份'])
  expect(lostSince(before, home)).toEqual([])
  // the way back of what it has saved doesn't depend on who goes it
  const restores = [expect.stringMatching(`cp -af ${home}/service/backups/site-.* ${home}/service/site/$`)]
  expect(published).toMatchObject({ ok: false, backup: { restores } })
})

test.concurrent.for(['move', 'copy'] as const)(
  'uploads of a web server that the new version spares are no trouble, neither there nor back: %s',
  async (mode, context) => {
    context.skip(!canMakeUsers, 'needs users of its own')
    const { stage, home, target, read, publish, goBack } = await scene('rhel', context, mode)
    server.giveAway(join(home, 'site/uploads'))
    // also where the login could put files of its own in their place
    if (mode === 'copy') chmodSync(join(home, 'site/uploads'), 0o777)
    const owner = () => statSync(join(home, 'site/uploads/customer.jpg')).uid
    const webServer = owner()
    const before = snapshot(home)
    const published = await publish(target)
    writeFileSync(join(home, 'site/uploads/later.jpg'), 'another photo')
    expect(await goBack(target, published)).toEqual({ ok: true, backup: expect.anything() })
    expect(owner()).toBe(webServer)
    const names = ['index.html', 'uploads/customer.jpg', 'uploads/later.jpg']
    expect(names.map((name) => read(`site/${name}`))).toEqual([
      'site, live\n',
      'a photo that exists only here\n',
      'another photo',
    ])
    expect([published.ok, published.warnings, stage.questions(), lostSince(before, home)]).toEqual([
      true,
      undefined,
      [],
      [],
    ])
  },
)

test.concurrent.for(['abort', 'skip'] as const)(
  'files of another user that a backup has to leave stay where they are: %s',
  async (action, context) => {
    context.skip(!canMakeUsers, 'needs users of its own')
    const { stage, home, target, read, publish, goBack } = await scene('rhel', context)
    server.giveAway(join(home, 'site/uploads'))
    write(target.localArtifactDir, { 'dist/uploads/logo.png': 'new' })
    stage.answer = () => ({ action })
    const before = snapshot(home)
    const published = await publish(target)
    expect(stage.questions()[0]).toBe('步骤「backup」没有备份完整')
    expect(published.ok).toBe(action === 'skip')
    expect(lostSince(before, home)).toEqual([])
    expect(await goBack(target, published)).toMatchObject({ ok: true })
    expect([read('site/index.html'), read('site/uploads/customer.jpg')]).toEqual([
      'site, live\n',
      'a photo that exists only here\n',
    ])
    expect(lostSince(before, home)).toEqual([])
  },
)

test('a way back that can not write over what another user has changed brings back all others', async (context) => {
  context.skip(!canMakeUsers, 'needs users of its own')
  const { stage, home, target, read, publish, goBack } = await scene('bash', context, 'copy')
  const photo = join(home, 'site/uploads/customer.jpg')
  // as packages do it with their files
  const withSameTime = () => utimesSync(photo, 1_000_000, 1_000_000)
  withSameTime()
  server.giveAway(join(home, 'site/uploads'))
  stage.answer = () => ({ action: 'skip' })
  const before = snapshot(home)
  const published = await publish(target)
  writeFileSync(photo, 'a better photo')
  withSameTime()
  const back = await goBack(target, published)
  expect(back).toMatchObject({ ok: true, warnings: ['有文件没有还原'] })
  expect(read('site/index.html')).toBe('site, live\n')
  expect(lostSince(before, home)).toEqual([])
})

test.concurrent('a copy that only another user may see is not taken for a lost one', async (context) => {
  context.skip(!canMakeUsers, 'needs users of its own')
  const { home, target, publish, goBack } = await scene('bash', context, 'copy')
  const published = await publish(target)
  server.giveAway(join(home, 'backups'))
  chmodSync(join(home, 'backups'), 0o700)
  const before = snapshot(home)
  const back = await goBack(target, published)
  expect(back).toEqual({ ok: false, error: expect.stringContaining('看不到这一版的备份') })
  expect(lostSince(before, home)).toEqual([])
})

test.concurrent('of two configurations that call their backups alike, neither loses one to the other', async (context) => {
  const { home, target, publish, stage } = await scene('bash', context, 'copy')
  write(home, { 'blog/index.html': 'blog, live\n' })
  const [backup, , , cleanUp] = target.steps
  const ofBlog = { ...backup!, ...card('backup', { ...backup!.params, srcDir: '~/blog' }) }
  const blog = { ...target, id: 't-2', steps: [ofBlog, card('upload', { dest: '~/blog' }), cleanUp!] }
  const before = snapshot(home)
  const first = await publish(blog)
  await publish(target)
  expect(lostSince(before, home)).toEqual([])
  // the copy of a run that ended before its clean-up is known by the history
  rmSync(join(home, 'backups/.backups-of-t-2'))
  const { removed } = await publish(blog, { copies: first.backup!.restores })
  expect(removed).toEqual([expect.stringMatching(/^site-20\d{6}-/)])
  expect(first.backup!.restores[0]).toContain(removed![0])
  expect(stage.questions()).toEqual([])
})

test.concurrent('a backup that a link leads into the site is not made before its user knows', async (context) => {
  const { home, target, publish, stage } = await scene('dash', context, 'copy')
  symlinkSync('site', join(home, 'archive'))
  // nobody's site
  write(home, { 'index.html': 'from wget' })
  const backup = card('backup', { ...target.steps[0]!.params, backupRoot: '~/archive' })
  const service = { ...card('backup', { ...backup.params, srcDir: '~/service' }), id: 'st_service' }
  const steps = [backup, service, ...target.steps.slice(1, 2)]
  expect(await publish({ ...target, steps: target.steps.slice(0, 2) })).toMatchObject({ ok: true })
  const copies = () => readdirSync(join(home, 'site'), { recursive: true, encoding: 'utf8' }).filter(isCopy)
  const isCopy = (path: string) => /site-\d.*index/.test(path)
  expect(await publish({ ...target, steps })).toMatchObject({ ok: false })
  expect(copies()).toEqual([])
  stage.answer = () => ({ action: 'skip' })
  expect(await publish({ ...target, steps })).toMatchObject({ ok: true, warnings: ['访客能下载备份'] })
  expect(copies()).not.toEqual([])
  // once in each run
  expect(stage.questions()).toEqual(['备份会放在网站目录里', '备份会放在网站目录里'])
})

test.concurrent('who answers late writes over nothing that a colleague has published meanwhile', async (context) => {
  const { stage, home, target, read, publish } = await scene('bash', context, 'copy')
  const colleague = DeployStage.at(stage.host)
  context.onTestFinished(() => colleague.close())
  const [backup, upload] = target.steps
  const steps = [backup!, commands('echo $$ >~/shell', 'test -e ready'), upload!]
  stage.answer = async () => {
    stage.host.line.cut()
    await waitFor(() => !existsSync(`/proc/${read('shell').trim()}`), 'the end of the shell')
    expect(await runsOn(colleague).publish({ ...target, id: 't-2', remoteDir: '~/site' })).toMatchObject({ ok: true })
    writeFileSync(join(home, 'site/index.html'), 'theirs\n')
    return { action: 'skip' }
  }
  const published = await publish({ ...target, remoteDir: '~/site', steps })
  expect(published).toMatchObject({ ok: false, error: expect.stringContaining('别人在这期间发布过') })
  expect(read('site/index.html')).toBe('theirs\n')
})

test.concurrent('a server that lets nobody log in twice says so before anything is sent', async (context) => {
  context.skip(!canMakeUsers, 'needs users of its own')
  const { stage, home, target, publish } = await scene('bash', context, 'copy')
  const settings = join(home, '.bashrc')
  const isSecond = '[ "$(pgrep -c -u "$(id -u)" sshd)" -gt 1 ]'
  const limit = `${isSecond} && { echo "Too many logins for '$(id -un)'."; exit 254; }\n`
  writeFileSync(settings, limit + readFileSync(settings, 'utf8'))
  const before = snapshot(home)
  const published = await publish(target)
  expect(published).toMatchObject({ ok: false, backup: { files: [3] } })
  expect(published.warnings).toBe(undefined)
  expect(stage.asked()).toMatchObject([
    { text: '查不到要覆盖的文件是否都已备份', detail: expect.stringContaining('同时登录的次数') },
  ])
  expect(lostSince(before, home)).toEqual([])
})
