import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { type DeployStep, deployStep, read } from '@kelvaron/shared'
import { afterEach, describe, expect, test } from 'vitest'
import { notesLookInstructive, stripExperienceNotes } from '../advice/step-notes.ts'
import {
  buildReadinessProbe,
  isAnswering,
  isHealthy,
  isPlainCurl,
  parseReadyPid,
  readyLogMarker,
} from '../remote/readiness.ts'
import {
  hardenCommand,
  hasNoSource,
  isSameButForTime,
  isStartCommand,
  otherScript,
  RunStamps,
  stampFromNotes,
  stepWaitMs,
  suggestMkdirFix,
} from './commands.ts'
import { extractHealthExpectation } from './health-expectation.ts'
import { placingsIn } from './other-places.ts'

const STAMP = 'v20261020-1103'

const step = (fields: Partial<DeployStep>): DeployStep => read(deployStep, { id: 'st_1', ...fields })!

describe('what a command brings to other places', () => {
  test.each([
    ['sudo cp -r ~/app/* /var/www/shop/', '/var/www/shop', 'known'],
    ['cd dist && cp -r . ../../site', '~/site', 'known'],
    ['rsync -a --delete build/ "/var/www/my shop/"', '/var/www/my shop', 'known'],
    ['unzip -o site.zip -d /var/www/shop', '/var/www/shop', 'known'],
    ['tar -xzf site.tgz -C /var/www/shop', '/var/www/shop', 'known'],
    ['cd /var/www/shop && tar xf ~/site.tar', '/var/www/shop', 'known'],
    ['tar -C /var/www/shop -xzf site.tgz', '/var/www/shop', 'known'],
    ['tar xzf site.tgz -C /var/www/shop --strip-components=1', '/var/www/shop', 'only by the command'],
    ['npm run build && cp -r dist/* /var/www/oldtown', '/var/www/oldtown', 'only by the command'],
    ['ln -sfn ~/releases/2 /var/www/shop', '/var/www/shop', 'only by the command'],
    ['cp app.jar $TARGET/lib', '$TARGET/lib', 'known'],
    ['docker build -t shop .', '', 'only by the command'],
    ['docker cp dist/. web:/usr/share/nginx/html', '', 'only by the command'],
    ['mv /var/www/shop /var/www/shop.old', '/var/www/shop', 'only by the command'],
  ])('%s: to %s, and what that replaces is %s', (line, to, known) => {
    const found = placingsIn(line, '~/app').map((placing) => [
      placing.to,
      placing.names ? 'known' : 'only by the command',
    ])
    expect(found).toEqual([[to, known]])
  })

  test.each([
    'cp -r app /srv/app.bak',
    'cp app.log /tmp/',
    'tar czf site.tgz -C dist .',
    'rsync -a dist/ web2:/var/www/shop/',
    'docker cp web:/var/log/nginx logs',
    'tar -C dist -czf x.tgz .',
    'cp -r dist releases/$(date +%F)',
  ])('%s: nothing', (line) => expect(placingsIn(line, '~/app')).toEqual([]))
})

describe('commands', () => {
  test.each([
    'sh restart.sh',
    './bin/startup.sh',
    'bash build_and_run.sh prod',
    'systemctl restart nginx',
    'pm2 reload app',
    'docker compose up -d',
    'docker restart web',
    'supervisorctl restart app',
    'nohup java -jar app.jar &',
    'docker compose -f prod.yml up -d',
    'chmod +x start.sh && ./start.sh',
    'sh run.sh stop; sh run.sh start',
    'if [ -f start.sh ]; then sh start.sh; fi',
    'su - app -c "sh start.sh"',
    './server &',
    'setsid ./server > app.log',
    'screen -dmS app ./server -d',
    "tmux new-session -d -s app './server'",
  ])('%s starts a service', (command) => expect(isStartCommand(command, 'restart')).toBe(true))

  test.each([
    'docker-compose up -d',
    'java -jar app.jar',
    'Systemctl restart nginx',
    'chmod +x start.sh',
    'unzip -o app.zip && sudo chmod +x start.sh',
    'sh run.sh stop',
    'kill $(ps -ef | grep start.sh | cut -c9-15); sleep 1',
    'sleep 5 && tail nohup.out',
    'cp -a /srv/app/restart.sh /srv/bak/',
    'scp bin/start.sh node2:bin/',
    'systemctl status nginx',
    'screen -dmS app',
    'tmux new -s app -d',
  ])('%s does not', (command) => expect(isStartCommand(command, 'restart')).toBe(false))

  test.each([
    ['cp app bak/app-20261020-1103', true],
    ['cp app bak/app-20261020', true],
    ['cp app bak/app-20261019-0900', false],
    ['cp app bak/app-20261020-1103 && rm -rf app', false],
  ])('a model may set this time and nothing else: %s', (command, may) =>
    expect(isSameButForTime([command], ['cp app bak/app-20260101-0000'], STAMP)).toBe(may),
  )

  test('a script that runs a job is no service', () => {
    expect(isStartCommand('sh run-migrations.sh', 'update')).toBe(false)
    expect(isStartCommand('systemctl restart app', 'custom')).toBe(true)
    expect(isStartCommand('cp -r app run.d && sh restart.sh', 'backup')).toBe(false)
  })

  test.each([
    ['sh strat.sh', 'sh start.sh', true],
    ['sh start1.sh', 'sh start2.sh', false],
    ['sh start-a.sh', 'sh start-b.sh', false],
    ['java -jar shop-1.2.jar', 'java -jar shop-1.3.jar', false],
  ])('in the place of a missing %s a model may run %s: %s', (own, command, may) =>
    expect(otherScript(command, own) !== undefined).toBe(may),
  )

  test.each([
    ['cp a.jar /opt/app/lib/app.jar', 'mkdir -p /opt/app/lib && cp a.jar /opt/app/lib/app.jar'],
    ['mv dist/ bak/', 'mkdir -p bak && mv dist/ bak/'],
    ["cp a '~/my app/b'", "mkdir -p ~/'my app' && cp a '~/my app/b'"],
    ['cp a.jar b.jar', undefined],
    ['cp a.jar /b.jar', undefined],
    ['cat /opt/app/x', undefined],
    ['cp a /srv/b && rm -rf /srv/old', undefined],
  ])('%s after a missing folder → %s', (command, repaired) => {
    expect(suggestMkdirFix(command, 'cannot create: No such file or directory')).toBe(repaired)
  })

  test.each([
    ['mkdir logs', 'custom', 'mkdir -p logs'],
    ['mkdir -m 700 logs', 'custom', 'mkdir -m 700 logs'],
    ['cd app && sudo mkdir $LOGS && mkdir -p x', 'custom', 'cd app && sudo mkdir -p $LOGS && mkdir -p x'],
    ['cp app-0.1.0.jar bak/app-0.1.0.jar', 'backup', `cp -pf app-0.1.0.jar bak/app-0.1.0-${STAMP}.jar`],
    ['cp -r conf bak/conf', 'backup', `cp -p -r conf bak/conf-${STAMP}`],
    ['cp app.jar bak/app-v20260902-1725.jar', 'backup', `cp -pf app.jar bak/app-${STAMP}.jar`],
    ['cp a.jar bak-v20260902-1725/a.jar', 'backup', `cp -pf a.jar bak-v20260902-1725/a-${STAMP}.jar`],
    ['mkdir -p bak && sudo cp a.jar bak/a.jar', 'backup', `mkdir -p bak && sudo cp -pf a.jar bak/a-${STAMP}.jar`],
    ['\\cp --force a b', 'backup', `\\cp -p --force a b-${STAMP}`],
    ['cp app.jar bak/app.jar', 'update', 'cp app.jar bak/app.jar'],
    ['cp -af dist/. /data/bak/site-20260101/', 'backup', 'cp -af dist/. /data/bak/site-20260101/'],
    // the last word is no target here
    ['cp a b || true', 'backup', 'cp a b || true'],
    ['cp a b && cp c d', 'backup', 'cp a b && cp c d'],
    ['cp a b 2>/dev/null', 'backup', 'cp a b 2>/dev/null'],
    ['cp a b c', 'backup', 'cp -pf a b c'],
  ] as const)('%s in a %s step runs as %s', (command, kind, hardened) => {
    expect(hardenCommand(command, kind, STAMP)).toBe(hardened)
  })

  test('name everything after the run where the date is only a sample', () => {
    const commands = ['mkdir -p /bak/site-20260101-0000', 'cp -af dist/. /bak/site-20260101-0000/']
    const notes = ['日期仅为示例']
    expect(stampFromNotes(step({ notes }), commands, STAMP)).toEqual({
      cmds: ['mkdir -p /bak/site-20261020-1103', 'cp -af dist/. /bak/site-20261020-1103/'],
      from: '20260101-0000',
    })
    const dated = ['mv /srv/app-20250101/* /bak/x-20260101-0000/']
    expect(stampFromNotes(step({ notes: ['时间 20260101-0000 为示意'] }), dated, STAMP)?.cmds).toEqual([
      'mv /srv/app-20250101/* /bak/x-20261020-1103/',
    ])
    expect(stampFromNotes(step({ notes: ['备份'] }), commands, STAMP)).toBeUndefined()
    expect(stampFromNotes(step({ notes }), ['cp a 20261399'], STAMP)).toBeUndefined()
  })

  test('what a run wrote into the notes asks for nothing', () => {
    const written = '执行中修正（原：mkdir bak）'
    expect(
      stripExperienceNotes([`${written}，时间命名用当前时间`, written, '执行中修正的健康检查', '进入目录']),
    ).toEqual(['时间命名用当前时间', '', '', '进入目录'])
    expect(notesLookInstructive([written, '进入目录'])).toBe(false)
    expect(notesLookInstructive([`${written}，时间命名用当前时间`])).toBe(true)
  })

  test.each([
    ["mv: cannot stat 'site/*': No such file or directory", true],
    ["mv: can't rename 'site/*': No such file or directory", true],
    ['zsh: no matches found: /srv/my site/*', true],
    ["cp: 无法获取'site' 的文件状态(stat): 没有那个文件或目录", true],
    ["mv: cannot stat 'site/*': Permission denied", false],
    ["cp: cannot create regular file 'bak/x': No such file or directory", false],
    ["mv: cannot stat 'a': No such file or directory\nmv: cannot move 'b' to 'bak/b': Permission denied", false],
    ['', false],
  ])('%j says that there is nothing to back up: %s', (output, isNothing) => expect(hasNoSource(output)).toBe(isNothing))

  test('two runs within one second keep their backups apart', () => {
    const now = new Date(2026, 9, 20, 11, 3).getTime()
    const stamps = new RunStamps()
    expect([now, now + 5, now + 60_000].map((at) => stamps.next(at))).toEqual([
      'v20261020-1103-00',
      'v20261020-1103-01',
      'v20261020-1104-00',
    ])
  })

  test.each([
    [5, 30],
    [3600, 1800],
    [90, 90],
    [undefined, 600],
    [-1, 600],
  ])('a step with %s s to start waits %s s', (waitSec, seconds) => expect(stepWaitMs({ waitSec })).toBe(seconds * 1000))
})

describe('is the service up?', () => {
  const steps = [step({ commands: ['cp shop-1.2.jar bak/', 'rm old.war'] })]

  test('is asked by the names on its command line', () => {
    const uploadPath = '/opt/shop/shop.jar'
    expect(buildReadinessProbe({ steps, uploadPath }, { kind: 'file', name: 'shop-1.2.jar' }).probeCmd).toBe(
      "pgrep -f 'shop-1\\.2\\.jar|old\\.war|shop\\.jar' | head -1",
    )
    expect(buildReadinessProbe({ steps: [], uploadPath }).patterns).toEqual(['shop.jar'])
    // a site's folder is no process
    expect(buildReadinessProbe({ steps: [], uploadPath: '/var/www/html' }).probeCmd).toBe('')
    expect(buildReadinessProbe({ steps: [], uploadPath: '/srv/app.jar' }, { kind: 'dir' }).probeCmd).toBe('')
  })

  test('is asked by its health command, unless that has no address', () => {
    const health = (command: string) => [...steps, step({ kind: 'health', commands: [command] })]
    expect(buildReadinessProbe({ steps: health('curl -s -m 10 http://127.0.0.1/') }).probeCmd).toMatch(/^curl/)
    expect(buildReadinessProbe({ steps: health('curl -s -m 10 ') }).probeCmd).toMatch(/^pgrep/)
  })

  test.each([
    ["curl -s 'http://127.0.0.1/up?a=1&b=2'", true],
    ['curl -s http://127.0.0.1/up | grep ok', false],
    ['curl -sI http://127.0.0.1/up', false],
  ])('%s can be asked for the status as well: %s', (command, can) => expect(isPlainCurl(command)).toBe(can))

  test('a number alone on its line is the process', () => {
    expect(parseReadyPid("pgrep -f 'app1' | head -1\r\n 4711 \r\n$ ")).toBe('4711')
    expect(parseReadyPid("pgrep -f '4711'\r\n/proc/4711\r\n$ ")).toBeUndefined()
  })

  test('its log tells, but not the log of the last start', () => {
    const startedAt = Date.parse('2026-10-20T11:03:00Z')
    const line = (time: string) => `${time} INFO Started ShopApplication in 4.2 seconds`
    const marker = (output: string, probedMs = 0) => readyLogMarker(output, startedAt, probedMs)
    expect(marker(line('2026-10-20T11:01:00Z'))).toBeUndefined()
    expect(marker(`${line('2026-10-20 11:03:09.120+0000')}\r\nlater\r\n`)).toMatch(/^2026-10-20 11:03:09/)
    const onServer = (time: string) => readyLogMarker(line(time), startedAt, 0, '+0800')
    expect(onServer('2026-10-20 18:03:09')).toBeUndefined()
    expect(onServer('2026-10-20 19:03:09')).toMatch(/^2026-10-20 19:03:09/)
    expect(marker('Tomcat started on port 8080', 7000)).toBeUndefined()
    expect(marker('Tomcat started on port 8080', 8000)).toBe('Tomcat started on port 8080')
  })

  test.each([
    'Server running at http://localhost:3000',
    ' * Running on http://127.0.0.1:5000',
    '[2026-10-20 11:03:09 +0000] [7] [INFO] Listening at: http://0.0.0.0:8000 (7)',
    '[GIN-debug] Listening and serving HTTP on :8080',
    '⇨ http server started on [::]:1323',
    '[Nest] 7  - 10/20/2026, 11:03:09 AM     LOG [NestApplication] Nest application successfully started',
    '  ➜  Local:   http://localhost:4173/',
    '服务已启动，端口：8080',
  ])('%s is said by a service that is up, and by its start script before that', (line) => {
    const marker = (canProbe: boolean) => readyLogMarker(line, Date.parse('2026-10-20T11:03:00Z'), 8000, '', canProbe)
    expect([marker(false), marker(true)]).toEqual([line.trim(), undefined])
  })

  test.each(['2026-10-20 11:03:09 正在启动服务，端口 8080', 'Running migrations on db:5432'])(
    '%s is said before a service is up',
    (line) => expect(readyLogMarker(line, Date.parse('2026-10-20T11:03:00Z'), 8000, '', false)).toBeUndefined(),
  )

  test.each([
    '{"status":"UP"}',
    '{"ok": true}',
    'HTTP/1.1 200 OK\r\nServer: nginx',
    'something\n200\n',
    '{"code":0,"data":{}}',
  ])('%s is healthy', (output) => expect(isHealthy(output)).toBe(true))

  test.each([
    '{"ok":false}',
    '{"status":"down"}',
    '{"code":500}',
    '{"status":"DOWN","components":{"disk":{"status":"UP"}}}',
    '{"status":"UP","components":{"db":{"status":"OUT_OF_SERVICE"}}}',
    'HTTP/1.1 502 Bad Gateway',
    '',
  ])('%s needs a closer look', (output) => expect(isHealthy(output)).toBe(false))
})

test.each([
  ['{"code":200,"msg":"success"}', true],
  ['<html><title>Shop</title>', true],
  ['<html><title>502 Bad Gateway</title>', false],
  ['{"status":"DOWN"}', false],
  ['', false],
])('%j is the answer of a running service: %s', (output, isUp) => expect(isAnswering(output)).toBe(isUp))

describe('the right answer of a health address', () => {
  const root = mkdtempSync(join(tmpdir(), 'deploy-rules-'))
  afterEach(() => rmSync(root, { recursive: true, force: true }))

  test('is read from the source that serves it', async () => {
    const write = (file: string, text: string) => {
      mkdirSync(dirname(join(root, file)), { recursive: true })
      writeFileSync(join(root, file), text)
    }
    write('src/Security.java', 'permit("/api/health")')
    write('src/web/HealthController.java', '@GetMapping("/api/health")\nString health() { return "fine"; }')
    write('node_modules/health.js', "app.get('/api/health')")
    const command = 'curl -s http://127.0.0.1:8080/api/health'
    const excerpt = await extractHealthExpectation({ localArtifactDir: root }, command)
    expect(excerpt).toMatch(/^\/\/ src.web.HealthController\.java\n@GetMapping.*\n.*fine/)
    expect(await extractHealthExpectation({ localArtifactDir: root }, 'curl http://127.0.0.1')).toBe('')
  })
})
