import type { DeployStep, DeployStepKind, DeployStepParams } from '@kelvaron/shared'
import { describe, expect, test } from 'vitest'
import {
  insertStepByKind,
  makeDeployStep,
  newDeployStepId,
  stepCommandsToParams,
  stepParamsToCommands,
} from './deploy-model.ts'
import { AT_LOGIN, placeAfter, resolveCdFolder } from './remote-path.ts'
import { autoNoteForCommand, extractRehearsalCommands, stepCommandsToText, stepTextToCommands } from './step-text.ts'

function card(kind: DeployStepKind, params: DeployStepParams): DeployStep {
  return { id: 'st_1', kind, name: '', commands: [], notes: [], params }
}

function commandsOf(kind: DeployStepKind, params: DeployStepParams): string[] {
  return stepParamsToCommands(card(kind, params)).commands
}

function formOf(kind: DeployStepKind, commands: string[], notes: string[] = []): DeployStepParams | undefined {
  return stepCommandsToParams({ id: 'st_1', kind, name: '', commands, notes })
}

describe('a card', () => {
  test.each<[DeployStepKind, DeployStepParams, string[]]>([
    [
      'backup',
      { srcDir: '/data/app/', backupRoot: '/data/backup', mode: 'copy', scope: 'all', prefix: '' },
      ['mkdir -p /data/backup/bak-20260101-0000', 'cp -af /data/app/. /data/backup/bak-20260101-0000/'],
    ],
    [
      'backup',
      { srcDir: '/data/my app', backupRoot: '~/old', scope: 'all', note: '移动备份，备份前缀：site，其它备注：x' },
      ['mkdir -p ~/old/site-20260101-0000', "mv '/data/my app'/* ~/old/site-20260101-0000/"],
    ],
    [
      'backup',
      { srcDir: '/app', backupRoot: '/b', mode: 'move', scope: 'files', files: 'a.jar，conf/x.yml', prefix: 'p' },
      [
        'mkdir -p /b/p-20260101-0000',
        'mv /app/a.jar /b/p-20260101-0000/a.jar',
        'mkdir -p /b/p-20260101-0000/conf',
        'mv /app/conf/x.yml /b/p-20260101-0000/conf/x.yml',
      ],
    ],
    [
      'restart',
      { dir: '/srv/my app', cmdsText: 'sh stop.sh\n\n  sh start.sh' },
      ["cd '/srv/my app'", 'sh stop.sh', 'sh start.sh'],
    ],
    ['update', { dir: '/srv/app', cmdsText: './migrate' }, ['cd /srv/app', './migrate']],
    ['health', { url: 'http://127.0.0.1/up', expect: 'ok:true' }, ['curl -s -m 10 http://127.0.0.1/up']],
    ['health', { url: 'http://127.0.0.1/up?a=1&b=2', expect: 'UP' }, ["curl -s -m 10 'http://127.0.0.1/up?a=1&b=2'"]],
  ])('of the kind %s turns %o into commands and back', (kind, params, commands) => {
    const made = stepParamsToCommands(card(kind, params))
    expect(made.commands).toEqual(commands)
    expect(made.notes).toHaveLength(commands.length)
    const read = formOf(kind, made.commands, made.notes)
    expect(commandsOf(kind, read ?? {})).toEqual(commands)
  })

  test.each<[string, DeployStepKind, DeployStepParams]>([
    ['a health check without an address', 'health', { url: ' ', expect: 'ok' }],
    ['a backup without its folder', 'backup', { srcDir: '/data/app', backupRoot: '' }],
    ['a backup of everything', 'backup', { srcDir: '/', backupRoot: '/b' }],
    ...['/', '~', '//', '/data/..', '~/', '..', ''].map((root): [string, DeployStepKind, DeployStepParams] => [
      `a clean-up of "${root}"`,
      'gc',
      { root, count: 5 },
    ]),
  ])('does nothing for %s', (_, kind, params) => {
    expect(stepParamsToCommands(card(kind, params))).toMatchObject({ commands: [], notes: [] })
  })

  test('that backs up beside its work folder names both folders whole', () => {
    const form = formOf('backup', ['cd /data/app', 'mkdir -p old/v-20250101', 'cp a.jar old/v-20250101/'])
    expect(commandsOf('backup', form ?? {})).toEqual([
      'mkdir -p /data/app/old/v-20260101-0000',
      'cp -f /data/app/a.jar /data/app/old/v-20260101-0000/a.jar',
    ])
  })

  test.each<[string, DeployStepKind, string[]]>([
    ['stops a service in between', 'backup', ['systemctl stop x', 'mkdir -p /b/x', 'mv /app/* /b/x/']],
    ['names its folder by a command', 'backup', ['cp -af /app/. /b/app-$(date +%F)/']],
    ['copies a folder with all below it', 'backup', ['cp -r /app/conf /b/conf-20260101']],
    ['sends a header', 'health', ["curl -H 'Host: a' http://127.0.0.1/up"]],
    ['asks for the status alone', 'health', ["curl -so /dev/null -w '%{http_code}' http://127.0.0.1/up"]],
    ['helps a service that is down', 'health', ['curl -s http://127.0.0.1/up || systemctl restart app']],
    ['cleans up in its own way', 'gc', ['rm -rf /b/old']],
  ])('that %s stays free text, since its form would lose that', (_, kind, commands) => {
    expect(formOf(kind, commands)).toBeUndefined()
  })
})

test.each<[DeployStepKind[], DeployStepKind, number]>([
  [['backup', 'update', 'gc'], 'restart', 2],
  [['backup', 'restart', 'health'], 'update', 1],
  [['update', 'backup'], 'backup', 0],
  [['restart', 'health'], 'upload', 0],
  [['backup', 'backup', 'restart'], 'upload', 2],
  [['backup', 'health', 'gc'], 'custom', 3],
])('into %j a new %s card goes to place %i', (kinds, kind, place) => {
  const steps = kinds.map((one) => makeDeployStep(one))
  const after = insertStepByKind(steps, kind)
  expect(after.findIndex((step) => !steps.includes(step))).toBe(place)
})

test('never gives the same id to two cards', () => {
  const ids = Array.from({ length: 2000 }, () => newDeployStepId(1))
  expect(new Set(ids).size).toBe(ids.length)
})

test('reads a card from its text, and never a note as a command', () => {
  const read = stepTextToCommands('# a\n## b\ncmd1\n\ncmd2\n# left over')
  expect(read).toEqual({ commands: ['cmd1', 'cmd2'], notes: ['b', ''] })
  const text = stepCommandsToText(['mkdir -p /b'], ['先备份\nrm -rf /data'])
  expect(stepTextToCommands(text).commands).toEqual(['mkdir -p /b'])
})

test.each<[string, string[]]>([
  ['cd /opt\nls\ncd app\n./run.sh\ncd ..', ['cd /opt/app', './run.sh', 'cd /opt']],
  ['cd /opt/my\\ app/\nsh restart.sh', ["cd '/opt/my app'", 'sh restart.sh']],
  ['cd tmp\nrm -rf *', ['cd ~/tmp', 'rm -rf *']],
  ['cd /opt && ./stop.sh\ncd /srv\n./start.sh', ['cd /opt && ./stop.sh', 'cd /srv', './start.sh']],
  ['cd /a\n./one\ncd /b\ncd -\n./two\ncd\n./three', ['cd /a', './one', './two', 'cd ~', './three']],
  ['cd\ncd ../data\ncd app\n./run.sh', ['cd ~', 'cd ../data', 'cd app', './run.sh']],
  ['cd app\nls\ncd /srv/app\n./run.sh', ['cd /srv/app', './run.sh']],
  ['cd $APP\n./run.sh', ['cd ~', 'cd $APP', './run.sh']],
  ['cd /srv || exit\ncd app\n./run.sh', ['cd /srv || exit', 'cd /srv/app', './run.sh']],
  ['cat log\necho on > /srv/flag\ntail -f log | grep x', ['echo on > /srv/flag']],
  ['ls | wc -l\nls *.log | xargs rm', ['ls *.log | xargs rm']],
])('takes from what was typed, %j, the commands that do something', (record, commands) => {
  expect(extractRehearsalCommands(record).commands).toEqual(commands)
})

test.each([
  ['cd /opt/app', '进入工作目录（后续命令在此目录执行）'],
  ['cd /opt/app && ./start.sh', '执行脚本'],
  ['ls -t | tail -n +6 | xargs rm -rf', '删除文件（清理旧日志/旧版本）'],
  ['tar -czf /bak/site.tgz site', '打包文件'],
  ['tar zxvf site.tgz', '解压制品'],
  ['echo "systemctl stop app"', undefined],
])('%s is noted as %s', (command, note) => expect(autoNoteForCommand(command)).toBe(note))

test.each([
  [['cd /srv', 'cd /opt && ls', 'cd app'], '/opt/app'],
  [['cd /srv/a; ls; cd b'], '/srv/a/b'],
  [['cd /srv', 'cd /opt', 'cd -'], '/srv'],
  [['cd /srv', 'cd'], '~'],
  [['cd /srv', "echo 'x; cd /opt'", '(cd /opt && ls)', 'ls | cat'], '/srv'],
  [['cd app'], '~/app'],
  [['cd ../app'], undefined],
])('after %j the shell is in %s', (lines, folder) => {
  expect(lines.reduce(placeAfter, AT_LOGIN).folder).toBe(folder)
})

test.each([
  ['~', 'www', '~/www'],
  ['/srv', '../../..', '/'],
  [undefined, 'app', undefined],
  ['~/a', '..', '~'],
  ['~/a', '../..', undefined],
])('from %s, cd %s leads to %s', (current, target, folder) => {
  expect(resolveCdFolder(current, target)).toBe(folder)
})
