import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import {
  appendFileSync,
  chmodSync,
  copyFileSync,
  existsSync,
  globSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, type TestContext, test, vi } from 'vitest'
import { DeployStage } from '../../../test/support/deploy-stage.ts'
import { canMakeUsers, canServe, canSudo, RealServer } from '../../../test/support/real-server/real-server.ts'
import { lostSince, snapshot } from '../../../test/support/real-server/snapshot.ts'
import { waitFor } from '../../../test/support/wait-for.ts'
import { card, isLine, runsOn, write } from './runs.test-support.ts'

/** Whatever goes wrong, of everything that was on the server a copy is left, and the way back leads to it. */

let server: RealServer | undefined
beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  if (canServe('rhel') && canMakeUsers) server = await RealServer.start()
})
afterAll(() => server?.stop())

/** An account whose `cp` and `mv` would ask before they overwrite. */
async function scene(context: TestContext, watch?: Parameters<typeof runsOn>[1]) {
  context.skip(!server, 'it needs a server with users of its own')
  const account = await server!.account('rhel')
  const stage = DeployStage.at(account)
  context.onTestFinished(() => stage.close())
  const before = snapshot(account.home)
  return {
    ...runsOn(stage, watch),
    ...{ stage, account, project: `${account.home}.project` },
    onServer: (name: string) => join(account.home, name),
    lost: () => lostSince(before, account.home).filter((name) => name !== '.bash_history'),
  }
}

/** As many people have them. */
const OWN_WAYS = `cd() { builtin cd "$@" && ls; }
alias ls='ls -la' grep='grep --color=always' cat='cat -n'
`

const filesIn = (folder: string, begin: string) => readdirSync(folder).filter((name) => name.startsWith(begin))

const textsIn = (folder: string) => [...snapshot(folder)].toSorted()

const siteWithBackup = (project: string, name: string) => ({
  localArtifactDir: project,
  steps: [
    card('backup', { srcDir: `~/${name}`, backupRoot: '~/backups', note: `移动备份，备份前缀：${name}` }),
    card('upload', { dest: `~/${name}` }),
  ],
})

test.concurrent('files of another user stop the backup, and what had been moved comes back', async (context) => {
  const { stage, onServer, project, publish, goBack, account, lost } = await scene(context)
  server?.giveAway(onServer('site/uploads'))
  const old = textsIn(onServer('site'))
  write(project, { 'index.html': 'new', 'uploads/customer.jpg': 'new' })
  const result = await publish(siteWithBackup(project, 'site'))
  expect(result).toMatchObject({ ok: false })
  expect(stage.questions()).toEqual(['步骤「backup」没有备份完整'])
  expect(textsIn(onServer('site'))).not.toEqual(old)
  expect(await goBack({}, result)).toEqual({ ok: true })
  expect([textsIn(onServer('site')), lost(), account.logins]).toEqual([old, [], 0])
})

test.concurrent.for([
  'cp -r ~/shop/* ~/www/',
  'cp -r css ~/www\ncd ~ && cp shop/index.html www',
  'rm -rf ~/www/*\ncp -r . ~/www',
  'rm -rf ~/www && cp -r ~/shop ~/www',
  'mv ~/www ~/www.$(date +%s%N)\ncp -r ~/shop ~/www',
  'rm -rf ~/www.old; mv ~/www ~/www.old && cp -r ~/shop ~/www',
  'WEB=$HOME/www\ncp -r ~/shop/* "$WEB"',
  'tar czf ../site.tgz .\ncd ~/www\ntar xzf ../site.tgz',
  'cp -r . ~/$(cat index.html)\nln -sfn $(cat index.html) ~/www',
  'sudo cp -r ~/shop/* ~/www/',
  'sudo rm -rf ~/www\nsudo cp -r ~/shop ~/www',
])('what cards bring on to another place goes back and forward with each version: %s', async (cmdsText, context) => {
  const { stage, account, onServer, project, publish, goBack } = await scene(context)
  // without a language, tools print Chinese names as numbers
  appendFileSync(onServer('.bashrc'), 'export LC_ALL=C\n')
  write(onServer('by-hand'), { 'index.html': 'old', 'css/样式.css': 'old', 'css/customer.css': 'old' })
  if (cmdsText.includes('ln')) symlinkSync('by-hand', onServer('www'))
  else renameSync(onServer('by-hand'), onServer('www'))
  execFileSync('chown', ['-hR', `${account.user}:`, account.home])
  if (cmdsText.startsWith('sudo')) {
    context.skip(!canSudo, 'it needs sudo')
    server?.allowSudo(account)
    server?.giveAway(onServer('www'))
    stage.answer = ({ reply }) => ({ action: reply === 'secret' ? 'retry' : 'abort', input: account.password! })
  }
  const owners = () => ['', 'css', 'css/customer.css'].map((name) => statSync(onServer(`www/${name}`)).uid)
  const before = owners()
  const { steps, ...target } = siteWithBackup(project, 'shop')
  const whole = { ...target, steps: [...steps, card('update', { dir: '~/shop', cmdsText })] }
  const publishTexts = (index: string, css: string) => {
    write(project, { 'index.html': index, 'css/样式.css': css })
    return publish(whole)
  }
  const texts = () => ['index.html', 'css/样式.css'].map((name) => readFileSync(onServer(`www/${name}`), 'utf8'))
  const first = await publishTexts('v1', 'v1')
  const second = await publishTexts('v2', 'v2')
  const third = await publishTexts('v3', 'v2')
  const back = await goBack(whole, third)
  expect([back, texts()]).toMatchObject([{ ok: true }, ['v2', 'v2']])
  expect([await goBack(whole, second), texts()]).toMatchObject([{ ok: true }, ['v1', 'v1']])
  // what that one has kept is whole, though only a part was different then
  expect([await goBack(whole, back), texts()]).toMatchObject([{ ok: true }, ['v3', 'v2']])
  expect(readFileSync(onServer('shop/css/样式.css'), 'utf8')).toBe('v2')
  const last = await goBack(whole, first)
  expect([last.ok, last.warnings, texts(), owners()]).toEqual([true, undefined, ['old', 'old'], before])
  expect(stage.questions().filter((text) => !text.includes('密码'))).toEqual([])
})

test.concurrent('what only a command itself knows stays new, and the way back says how to replace it', async (context) => {
  const { stage, onServer, project, publish, goBack } = await scene(context)
  write(project, { 'index.html': 'new' })
  const { steps, ...target } = siteWithBackup(project, 'shop')
  const build = 'touch built && cp index.html ~/site/'
  const cmdsText = `cp index.html ~/shop/home.html\n${build}`
  const whole = { ...target, steps: [...steps, card('update', { dir: '~/shop', cmdsText })] }
  const back = await goBack(whole, await publish(whole))
  expect(back).toMatchObject({ ok: true, warnings: ['别处仍有新版本，日志里有换回它的命令'] })
  expect(readFileSync(onServer('site/index.html'), 'utf8')).toBe('new')
  expect(stage.events.some((event) => isLine(event, '⚠ ') && JSON.stringify(event).includes(`shop && ${build}`))).toBe(
    true,
  )
  expect(stage.questions()).toEqual([])
})

test.concurrent('what a service has written since comes along when one goes back and forward again', async (context) => {
  const { stage, onServer, project, publish, goBack, lost } = await scene(context)
  appendFileSync(onServer('.bashrc'), OWN_WAYS)
  write(project, { 'index.html': 'new', 'data.db': 'empty' })
  const target = siteWithBackup(project, 'shop')
  const published = await publish(target)
  writeFileSync(onServer('shop/data.db'), 'a week of orders')
  write(onServer('backups'), { 'mine.txt': 'of the user' })
  const back = await goBack(target, published)
  expect(readFileSync(onServer('shop/index.html'), 'utf8')).toBe('shop, live\n')
  const stays = `（备份里没有的文件留在原处：${onServer('shop/data.db')}）`
  expect(stage.events).toContainEqual({ type: 'line', key: 'restore', line: stays })
  const forward = await goBack(target, back)
  expect(forward).toMatchObject({ ok: true, backup: { restores: [expect.stringContaining('/backups/shop-')] } })
  const texts = ['index.html', 'data.db'].map((name) => readFileSync(onServer(`shop/${name}`), 'utf8'))
  expect(texts).toEqual(['new', 'a week of orders'])
  expect([stage.questions(), lost()]).toEqual([[], ['.bashrc']])
})

test.concurrent.for(['copy', 'move'] as const)(
  'a program is replaced while it runs, and the one that is there ends when another starts, also on the way back: %s',
  async (mode, context) => {
    let isCutOff = false
    const { stage, account, onServer, project, publish, goBack } = await scene(context, (event, run) => {
      if (isCutOff || !isLine(event, '✓ 已还原')) return
      isCutOff = true
      run.stop()
    })
    const start =
      'if [ -f run/app.pid ]; then kill $(cat run/app.pid); fi\nnohup ./server 600 >/dev/null 2>&1 &\necho $! > run/app.pid\nsleep 1\n'
    write(onServer('app'), { 'start.sh': start, 'run/note': '' })
    write(project, { 'bin/start.sh': start })
    for (const program of [onServer('app/server'), join(project, 'bin/server')]) copyFileSync('/bin/sleep', program)
    appendFileSync(join(project, 'bin/server'), 'new')
    execFileSync('chown', ['-hR', `${account.user}:`, account.home])
    execFileSync('su', [account.user, '-s', '/bin/sh', '-c', `cd ${onServer('app')} && sh start.sh`])
    const socket = createServer((client) => client.end('here'))
    context.onTestFinished(() => void socket.close())
    await once(socket.listen(onServer('app/run/web.sock')), 'listening')
    const answers = async () => String((await once(connect(onServer('app/run/web.sock')), 'data'))[0])
    const size = statSync(onServer('app/server')).size
    const target = {
      ...{ localArtifactDir: project, artifactPath: 'bin' },
      steps: [
        card('backup', { srcDir: '~/app', backupRoot: '~/backups', mode, scope: 'all', prefix: 'app' }),
        card('upload', { dest: '~/app' }),
        card('restart', { dir: '~/app', cmdsText: 'sh start.sh' }),
      ],
    }
    // the account has no other programs of its own
    const running = () =>
      globSync('/proc/[0-9]*/exe').flatMap((program) => {
        try {
          return readlinkSync(program).startsWith(account.home) ? [statSync(program).size] : []
        } catch {
          // it has ended, or belongs to the system
          return []
        }
      })
    expect(running()).toEqual([size])
    const published = await publish(target)
    expect([published.ok, running(), await answers()]).toEqual([true, [size + 3], 'here'])
    expect([(await goBack(target, published)).ok, running()]).toEqual([false, [size + 3]])
    expect([(await goBack(target, published)).ok, running(), await answers()]).toEqual([true, [size], 'here'])
    expect(stage.questions()).toEqual([])
  },
)

test.concurrent.for([
  ['none of a site that is overwritten', 'shop', 'site', ['旧文件没有备份']],
  ['one where a link leads there', 'site', 'link', undefined],
] as const)('the backup of another folder is %s', async ([, saved, dest, warnings], context) => {
  const { onServer, project, publish } = await scene(context)
  appendFileSync(onServer('.bashrc'), OWN_WAYS)
  symlinkSync('site', onServer('link'))
  write(project, { 'index.html': 'new' })
  const [backup] = siteWithBackup(project, saved).steps
  const result = await publish({ localArtifactDir: project, steps: [backup, card('upload', { dest: `~/${dest}` })] })
  expect([result.ok, result.warnings]).toEqual([true, warnings])
})

test.concurrent.for(['copy', 'move'] as const)(
  'folders keep their rights, and links lead where they led, however often one goes back and forward: %s',
  async (mode, context) => {
    const { stage, account, onServer, project, publish, goBack } = await scene(context)
    appendFileSync(onServer('.bashrc'), `umask 027\n${OWN_WAYS}`)
    const shared = { 'uploads/a.jpg': 'shared', 'uploads/deep/b.jpg': 'shared' }
    write(onServer('shared'), shared)
    write(onServer('site'), { 'cache/page': 'old', 'uploads/a.jpg': 'old', 'uploads/deep/b.jpg': 'old', about: 'old' })
    execFileSync('chown', ['-hR', `${account.user}:`, account.home])
    chmodSync(onServer('site'), 0o775)
    chmodSync(onServer('site/cache'), 0o777)
    const state = () =>
      ['', 'cache', 'uploads', 'about'].map((name) => {
        const stats = lstatSync(onServer(`site/${name}`))
        return [name, stats.isFile() || stats.mode.toString(8)]
      })
    const old = state()
    write(project, { 'index.html': 'new', 'cache/page': 'new' })
    const replace = `rm -rf uploads about; ln -s ${onServer('shared/uploads')} uploads; mkdir about; touch about/x`
    const { steps } = siteWithBackup(project, 'site')
    const backup = card('backup', { srcDir: '~/site', backupRoot: '~/backups', mode, scope: 'all', prefix: 'site' })
    const update = card('update', { dir: '~/site', cmdsText: replace })
    const published = await publish({ localArtifactDir: project, steps: [backup, steps[1]!, update] })
    const now = state()
    if (mode === 'copy') expect(now.slice(0, 2)).toEqual(old.slice(0, 2))
    let back = published
    for (const expected of [old, now, old, now]) {
      back = await goBack({}, back)
      expect([back.ok, state()]).toEqual([true, expected])
    }
    expect(textsIn(onServer('shared/uploads')).length).toBe(2)
    expect(readFileSync(onServer('shared/uploads/deep/b.jpg'), 'utf8')).toBe('shared')
    expect(stage.questions()).toEqual([])
  },
)

test.concurrent('a stop in the middle of an upload leaves each folder its rights', async (context) => {
  const { stage, account, onServer, project } = await scene(context)
  write(onServer('site'), { 'cache/page': 'old' })
  execFileSync('chown', ['-hR', `${account.user}:`, account.home])
  chmodSync(onServer('site/cache'), 0o777)
  write(project, { 'index.html': 'new', 'cache/page': 'new', 'large.bin': '' })
  chmodSync(join(project, 'cache'), 0o700)
  truncateSync(join(project, 'large.bin'), 300_000_000)
  let stop = () => {}
  const { publish } = runsOn(stage, (_event, run) => {
    stop = () => run.stop()
  })
  const published = publish({ localArtifactDir: project, steps: [card('upload', { dest: '~/site' })] })
  await waitFor(() => existsSync(onServer('site/large.bin')), 'the large file')
  stop()
  expect(await published).toMatchObject({ ok: false })
  expect(statSync(onServer('site/cache')).mode & 0o777).toBe(0o777)
})

test.concurrent.for(['copy', 'move'] as const)(
  'of a site and its service, each gets its own files back, also where both are saved to one folder: %s',
  async (mode, context) => {
    const { stage, account, onServer, project, publish, goBack } = await scene(context)
    write(onServer('api'), { 'conf/keys': 'secret', 'index.html': 'api' })
    execFileSync('chown', ['-R', `${account.user}:`, onServer('api')])
    const old = [textsIn(onServer('shop')), textsIn(onServer('api'))]
    write(project, { 'index.html': 'new' })
    const params = { backupRoot: '~/backups', mode, scope: 'all', prefix: 'shop' }
    const steps = [
      ...['shop', 'api'].map((name) => ({ ...card('backup', { ...params, srcDir: `~/${name}` }), id: name })),
      card('upload', { dest: '~/shop' }),
      card('gc', { root: '~/backups', mode: 'count', count: 1, prefix: 'shop' }),
    ]
    expect(await goBack({}, await publish({ localArtifactDir: project, steps }))).toMatchObject({ ok: true })
    expect([textsIn(onServer('shop')), textsIn(onServer('api')), stage.questions()]).toEqual([...old, []])
  },
)

test.concurrent('a copy in which an earlier version has mixed a site with its service is asked about first', async (context) => {
  const { stage, onServer, goBack } = await scene(context)
  const copy = '~/backups/shop-20260101-0900/.'
  const restores = [`cp -af ${copy} ~/shop/`, `cp -af ${copy} ~/blog/`]
  const old = textsIn(onServer('.'))
  expect(await goBack({}, { ok: true, backup: { restores } })).toMatchObject({ ok: false })
  expect([textsIn(onServer('.')), stage.questions()]).toEqual([old, ['这一版的几个目录备份在了一起']])
})

test.concurrent.for(['copy', 'move'] as const)(
  'a copy from which somebody has deleted files is asked about before anything is overwritten: %s',
  async (mode, context) => {
    const { stage, onServer, project, publish, goBack } = await scene(context)
    write(project, { 'index.html': 'new', 'about.html': 'new' })
    const backup = card('backup', { srcDir: '~/site', backupRoot: '~/backups', mode, scope: 'all', prefix: 'site' })
    const published = await publish({ localArtifactDir: project, steps: [backup, card('upload', { dest: '~/site' })] })
    const [copy = ''] = filesIn(onServer('backups'), 'site-')
    rmSync(onServer(`backups/${copy}/index.html`))
    const now = textsIn(onServer('.'))
    expect(await goBack({}, published)).toMatchObject({ ok: false, error: expect.stringContaining('没有做任何改动') })
    expect([textsIn(onServer('.')), stage.questions()]).toEqual([now, ['这一版的备份可能不完整']])

    stage.answer = () => ({ action: 'skip' })
    const warnings = ['备份可能不完整，新旧文件可能混在一起']
    expect(await goBack({}, published)).toMatchObject({ ok: true, warnings })
  },
)

test.concurrent('single files that were moved away come back, and so does what took their place', async (context) => {
  const { stage, onServer, project, publish, goBack, lost } = await scene(context)
  const texts = () =>
    ['index.html', 'uploads/customer.jpg'].map((name) => readFileSync(onServer(`site/${name}`), 'utf8'))
  const old = texts()
  const files = { scope: 'files', files: 'index.html, uploads/customer.jpg, app.pid', mode: 'move', prefix: 'site' }
  const steps = [
    card('backup', { srcDir: '~/site', backupRoot: '~/backups', ...files }),
    card('upload', { dest: '~/site' }),
  ]
  write(project, { 'index.html': 'new', 'uploads/customer.jpg': 'new' })
  write(onServer('site'), { 'app.pid': '99999999' })
  const published = await publish({ localArtifactDir: project, steps })
  // the service was started since
  write(onServer('site'), { 'app.pid': `${process.pid}` })
  const back = await goBack({}, published)
  expect([...texts(), readFileSync(onServer('site/app.pid'), 'utf8')]).toEqual([...old, `${process.pid}`])
  await goBack({}, back)
  expect([texts(), stage.questions(), lost()]).toEqual([['new', 'new'], [], []])
})

test.concurrent.for([
  'mkdir -p ~/old && cp -a ~/shop ~/old/shop',
  'cd ~ && cp -a shop shop.$(date +%F)',
  'cp -a ~/shop/ ~/old/',
  'mv ~/shop ~/shop.bak && mkdir ~/shop',
  '\\cp -r ~/shop/* ~/backups/',
  'cp ~/shop/*.html ~/backups',
  'sudo cp -a ~/shop ~/old',
])('each of two publishes has a copy of its own, however that is typed: %s', async (command, context) => {
  const { stage, account, onServer, project, publish, goBack, lost } = await scene(context)
  if (command.startsWith('sudo')) {
    context.skip(!canSudo, 'it needs sudo')
    server?.allowSudo(account)
    server?.giveAway(onServer('shop/index.html'))
    chmodSync(onServer('shop/index.html'), 0o600)
  }
  stage.answer = ({ reply }) => (reply === 'secret' ? { action: 'retry', input: account.password! } : undefined)
  const typed = (kind: 'backup' | 'update', commands: readonly string[]) => ({
    ...card(kind, {}),
    params: undefined,
    commands,
  })
  const install = command.startsWith('sudo') ? 'sudo cp -a ~/new/. ~/shop/' : 'cp -a ~/new/. ~/shop/'
  const steps = [typed('backup', [command]), card('upload', { dest: '~/new' }), typed('update', [install])]
  const text = () => readFileSync(onServer('shop/index.html'), 'utf8')
  const publishText = (index: string) => {
    write(project, { 'index.html': index })
    return publish({ localArtifactDir: project, steps })
  }
  const [first, second] = [await publishText('one'), await publishText('two')]
  expect([first, second, text()]).toMatchObject([{ ok: true }, { ok: true }, 'two'])
  for (const [run, old] of [
    [second, 'one'],
    [first, 'shop, live\n'],
  ] as const) {
    expect(await goBack({}, run)).toMatchObject({ ok: true })
    expect(text()).toBe(old)
  }
  expect([readdirSync(onServer('shop')), lost()]).toEqual([['index.html'], []])
})

test.concurrent.for([
  [
    'card',
    card('backup', { srcDir: '~/site', backupRoot: '~/backups', scope: 'files', files: 'index.html', mode: 'copy' }),
  ],
  [
    'typed',
    { ...card('backup', {}), params: undefined, commands: ['cd ~/site', 'cp index.html ~/backups/index.html'] },
  ],
  ['of a link', { ...card('backup', {}), params: undefined, commands: ['cp -a ~/link ~/backups/link'] }],
] as const)(
  'a copy of less than the upload replaces is made whole, and the way back as well: %s',
  async ([, backup], context) => {
    const { stage, account, onServer, project, publish, goBack, lost } = await scene(context)
    symlinkSync('site', onServer('link'))
    write(onServer('site'), { "css/it's a.css": 'old', 'css/customer.css': 'old' })
    execFileSync('chown', ['-hR', `${account.user}:`, account.home])
    const old = textsIn(onServer('site'))
    write(project, { 'dist/index.html': 'new', "dist/css/it's a.css": 'new', 'dist/own.html': 'new' })
    const uploads = ['~/link', '~/not/yet/there'].map((dest) => card('upload', { dest }))
    const target = { localArtifactDir: project, steps: [backup, ...uploads] }
    const published = await publish(target)
    expect([published.ok, published.warnings, readFileSync(onServer('site/index.html'), 'utf8')]).toEqual([
      true,
      undefined,
      'new',
    ])
    expect(await goBack(target, published)).toMatchObject({ ok: true })
    rmSync(onServer('site/own.html'))
    expect([textsIn(onServer('site')), lost(), stage.questions()]).toEqual([old, [], []])
  },
)

test.concurrent('a site that its user may not write comes back with the command that is proposed', async (context) => {
  const { stage, account, onServer, project, publish, goBack } = await scene(context)
  context.skip(!canSudo, 'it needs sudo')
  server?.allowSudo(account)
  server?.giveAway(onServer('shop'))
  const { uid } = statSync(onServer('shop'))
  stage.answer = ({ reply, draft }) => ({
    action: 'retry',
    input: reply === 'secret' ? account.password! : (draft ?? ''),
  })
  write(project, { 'index.html': 'new' })
  const steps = [
    card('backup', { srcDir: '~/shop', backupRoot: '~/backups', note: '复制备份，备份前缀：shop' }),
    card('upload', { dest: '~/new' }),
    card('update', { dir: '~', cmdsText: 'sudo cp -r new/. shop/' }),
  ]
  const published = await publish({ localArtifactDir: project, steps })
  expect(readFileSync(onServer('shop/index.html'), 'utf8')).toBe('new')
  expect(await goBack({}, published)).toMatchObject({ ok: true })
  expect(readFileSync(onServer('shop/index.html'), 'utf8')).toBe('shop, live\n')
  expect(statSync(onServer('shop/index.html')).uid).toBe(uid)
})

test.concurrent('of a copy that is not complete, what is whole comes back, and what is not goes', async (context) => {
  const { stage, onServer, project, publish, goBack, lost } = await scene(context)
  const answers = ['abort', 'skip', 'skip'] as const
  stage.answer = () => ({ action: answers[stage.questions().length - 1] ?? 'abort' })
  write(project, { 'index.html': 'new' })
  const { steps } = siteWithBackup(project, 'site')
  const copy = card('backup', { srcDir: '~/site', backupRoot: '~/backups', note: '复制备份，备份前缀：site' })
  const target = { localArtifactDir: project, steps: [copy, steps[1]!] }
  // as on a full disk, the last file is cut off
  writeFileSync(onServer('site/video'), 'x'.repeat(90_000))
  const limit = card('custom', {})
  const full = await publish({ ...target, steps: [{ ...limit, commands: ['ulimit -f 60'] }, ...target.steps] })
  expect([full.ok, full.backup?.restores ?? [], filesIn(onServer('backups'), 'site-')]).toEqual([false, [], []])

  server?.giveAway(onServer('site/uploads'))
  chmodSync(onServer('site/uploads'), 0o700)
  write(project, { 'uploads/logo.png': 'new' })
  const published = await publish(target)
  expect(published).toMatchObject({ ok: true, warnings: ['没有完整的备份', '上传不完整'] })
  expect(stage.questions()).toEqual(['步骤「backup」没有备份完整', '步骤「backup」没有备份完整', '上传失败'])
  expect(readFileSync(onServer('site/index.html'), 'utf8')).toBe('new')
  stage.answer = () => ({ action: 'skip' })
  await goBack(target, published)
  expect([readFileSync(onServer('site/index.html'), 'utf8'), lost()]).toEqual(['site, live\n', []])
})

test.concurrent('of a move that a full disk has cut short, no half file comes back', async (context) => {
  const { stage, onServer, project, publish, goBack } = await scene(context)
  stage.answer = () => ({ action: 'skip' })
  // another disk: there a move is a copy
  const backupRoot = mkdtempSync('/dev/shm/backups-')
  context.onTestFinished(() => rmSync(backupRoot, { recursive: true }))
  chmodSync(backupRoot, 0o777)
  write(project, { 'index.html': 'new' })
  writeFileSync(onServer('site/video'), 'x'.repeat(90_000))
  const limit = { ...card('custom', {}), commands: ['ulimit -f 60'] }
  const move = card('backup', { srcDir: '~/site', backupRoot, mode: 'move', scope: 'all', prefix: 'site' })
  const target = { localArtifactDir: project, steps: [limit, move, card('upload', { dest: '~/site' })] }
  const published = await publish(target)
  expect(published).toMatchObject({ ok: true, warnings: expect.arrayContaining(['没有完整的备份']) })
  await goBack({ ...target, steps: [] }, published)
  const { size } = statSync(onServer('site/video'))
  expect([size, readFileSync(onServer('site/index.html'), 'utf8')]).toEqual([90_000, 'site, live\n'])
})

const OLD_COPY = 'cp -af ~/backups/shop-20260101-0900/. ~/shop/'

test.concurrent('a clean-up after failed runs leaves the copy of the last whole version', async (context) => {
  const { onServer, project, publish, lost } = await scene(context)
  const target = siteWithBackup(project, 'shop')
  write(project, { 'index.html': 'ruin' })
  const { backup } = await publish(target)
  write(project, { 'index.html': 'new' })
  const cleanUp = card('gc', { root: '~/backups', mode: 'count', count: 1, prefix: 'shop' })
  const order = { ...target, steps: [...target.steps, cleanUp] }
  const lastWhole = backup?.restores ?? []
  expect(await publish(order, { lastWhole, copies: [OLD_COPY, ...lastWhole] })).toMatchObject({
    ok: true,
    removed: { length: 2 },
  })
  expect(readFileSync(onServer('shop/index.html'), 'utf8')).toBe('new')
  expect(lost()).toEqual(['backups/shop-20260101-0900/index.html'])
})

test.concurrent('copies from while the clock was ahead are no newer than that of this run', async (context) => {
  const { onServer, project, publish, goBack } = await scene(context)
  appendFileSync(onServer('.bashrc'), OWN_WAYS)
  const tomorrow = Date.now() / 1000 + 86_400
  utimesSync(onServer('backups/shop-20260101-0900'), tomorrow, tomorrow)
  write(project, { 'index.html': 'new' })
  const target = siteWithBackup(project, 'shop')
  const cleanUp = card('gc', { root: '~/backups', mode: 'count', count: 1, prefix: 'shop' })
  const published = await publish({ ...target, steps: [...target.steps, cleanUp] }, { copies: [OLD_COPY] })
  expect(published).toMatchObject({ ok: true, removed: ['shop-20260101-0900'] })
  expect(await goBack(target, published)).toMatchObject({ ok: true })
  expect(readFileSync(onServer('shop/index.html'), 'utf8')).toBe('shop, live\n')
})

test.concurrent('whoever publishes to a folder or restarts its service is told of another who publishes there, and goes on behind him', async (context) => {
  const { onServer, project, publish, account, lost } = await scene(context)
  const other = DeployStage.at(account)
  context.onTestFinished(() => other.close())
  write(project, { 'index.html': 'new' })
  const { steps, ...fields } = siteWithBackup(project, 'site')
  const slowly = card('update', { dir: '~/site', cmdsText: 'touch begun; while [ ! -e ~/go-on ]; do sleep 0.2; done' })
  const first = publish({ ...fields, remoteDir: '~/site', steps: [...steps, slowly] })
  await waitFor(() => existsSync(onServer('site/begun')), 'the first publish')
  const place = { ...fields, remoteDir: `${account.home}/site/` }
  // a restart would use half of the new files
  const restarts = runsOn(other).restart({ ...place, steps: [card('restart', { cmdsText: 'touch restarted' })] })
  const others = Promise.all([runsOn(other).publish({ ...place, steps }), restarts])
  const told = () =>
    other.events.filter((event) => isLine(event, `（${place.remoteDir} 里还有没结束的发布：${account.user}`))
  await waitFor(() => told().length === 2, 'both to be told')
  expect([existsSync(onServer('site/begun')), existsSync(onServer('restarted'))]).toEqual([true, false])
  writeFileSync(onServer('go-on'), '')
  // nor does one of them wait for the other for ever
  expect(await others).toMatchObject([{ ok: true }, { ok: true }])
  expect(await first).toMatchObject({ ok: true })
  expect([lost(), other.questions()]).toEqual([[], []])
})

test.concurrent('a colleague with a login of his own may publish over what was uploaded, and nobody goes back behind him unasked', async (context) => {
  const { stage, account, project, publish, goBack } = await scene(context)
  const colleague = DeployStage.at(await server!.account('rhel'))
  context.onTestFinished(() => colleague.close())
  const site = mkdtempSync(join(server!.temporary, 'site-'))
  execFileSync('usermod', ['-aG', colleague.host.user, account.user])
  execFileSync('chown', [`${account.user}:${colleague.host.user}`, site])
  chmodSync(site, 0o2775)
  const backup = card('backup', { srcDir: site, backupRoot: '~/backups', mode: 'copy', scope: 'all', prefix: 'site' })
  const order = (text: string) => {
    write(project, { 'index.html': text, 'css/a.css': text })
    return { id: text, remoteDir: site, localArtifactDir: project, steps: [backup, card('upload', { dest: site })] }
  }
  const texts = () => ['index.html', 'css/a.css'].map((name) => readFileSync(join(site, name), 'utf8'))
  const known = () =>
    stage.events.flatMap((event) => (event.type === 'plan' && event.stamp ? `own/${event.stamp}` : []))
  await publish({ ...order('one'), id: 'own' })
  const second = await publish({ ...order('two'), id: 'own' })
  expect(await goBack({ ...order('two'), id: 'own' }, second, known())).toMatchObject({ ok: true })
  expect([texts(), stage.questions()]).toEqual([['one', 'one'], []])
  const third = await runsOn(colleague).publish(order('three'))
  expect(third).toMatchObject({ ok: true, replaced: known().at(-1) })
  expect(await goBack({ ...order('two'), id: 'own' }, second, known())).toMatchObject({ ok: false })
  expect([texts(), stage.questions()]).toEqual([['three', 'three'], ['最后一次发布不是这台电脑做的']])
})

test.concurrent('of a file that its owner has locked, the question says so and how to go on', async (context) => {
  const { stage, onServer, project, publish } = await scene(context)
  chmodSync(onServer('site/index.html'), 0o444)
  stage.answer = ({ detail }) => {
    if (detail.includes('chmod -R u+w ')) chmodSync(onServer('site/index.html'), 0o644)
    return { action: stage.questions().length > 1 ? 'abort' : 'retry' }
  }
  write(project, { 'index.html': 'new' })
  const copy = card('backup', { srcDir: '~/site', backupRoot: '~/backups', note: '复制备份，备份前缀：site' })
  const steps = [copy, card('upload', { dest: '~/site' })]
  expect(await publish({ localArtifactDir: project, steps })).toMatchObject({ ok: true })
  expect([readFileSync(onServer('site/index.html'), 'utf8'), stage.questions()]).toEqual(['new', ['上传失败']])
})

test.concurrent('half an upload is replaced by the old file', async (context) => {
  let stop = () => {}
  const { stage, onServer, project, publish, goBack, account, lost } = await scene(context, (_, run) => {
    stop = () => run.stop()
  })
  write(project, { 'pom.xml': '', 'target/app.jar': 'x'.repeat(4_000_000) })
  const steps = [
    card('backup', { srcDir: '~/shop', backupRoot: '~/backups', scope: 'files', files: 'index.html', mode: 'copy' }),
    card('upload', { dest: '~/shop/index.html' }),
  ]
  account.line.bytesPerSecond = 2_000_000
  const publishing = publish({ localArtifactDir: project, steps })
  await waitFor(() => statSync(onServer('shop/index.html')).size > 100_000, 'a part of the upload')
  stop()
  const result = await publishing
  expect([result.ok, stage.questions()]).toEqual([false, []])
  account.line.bytesPerSecond = Number.POSITIVE_INFINITY
  expect(await goBack({}, result)).toMatchObject({ ok: true })
  expect([readFileSync(onServer('shop/index.html'), 'utf8'), lost()]).toEqual(['shop, live\n', []])
})
