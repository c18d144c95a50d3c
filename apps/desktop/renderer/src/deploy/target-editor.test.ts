import type { DeployStep, DeployStepParams, DeployTarget, ProjectProfile } from '@kelvaron/shared'
import { describe, expect, test } from 'vitest'
import { makeDeployStep } from './deploy-model.ts'
import { buildReviewPlanText } from './review-plan-text.ts'
import { keepCorrections, savedTarget } from './saved-target.ts'
import { runStructuralCheck } from './target-check.ts'
import {
  addCard,
  applyRehearsal,
  type BuildCard,
  changeBuild,
  changeParams,
  changeSource,
  type EditorForm,
  openEditorForm,
  removeCard,
  setBackupRoot,
  wholeNumber,
} from './target-editor-state.ts'
import { flowItems, moveCard } from './target-flow.ts'

const card = (kind: DeployStep['kind'], params?: DeployStepParams, name?: string): DeployStep => {
  const step = makeDeployStep(kind, name)
  return params ? { ...step, params: { ...step.params, ...params } } : step
}

const stored = (fields: Partial<DeployTarget>): DeployTarget => ({
  id: 't-1',
  name: '订单服务',
  serverId: 's-1',
  source: 'local',
  flowOrder: [],
  remoteDir: '',
  trusted: false,
  steps: [],
  updatedAt: 1,
  ...fields,
})

const formOf = (...steps: DeployStep[]): EditorForm => openEditorForm(stored({ steps, localArtifactDir: '/code/site' }))
const save = (form: EditorForm, edited?: DeployTarget) =>
  savedTarget(form, { edited, serverId: 's-1', profile: undefined, isDraft: false })
const shown = (form: EditorForm) => flowItems(form).map(({ build, step }) => build?.name ?? step?.name)
const idOf = (form: EditorForm, name: string) => flowItems(form).find(({ step }) => step?.name === name)?.id ?? ''

describe('a configuration opens', () => {
  test('new: with a build and the usual cards, none of which does anything yet', () => {
    const form = openEditorForm(undefined)
    expect(shown(form)).toEqual(['本地编译', '云端备份', '上传文件', '更新部署', '启动服务', '健康检查', '删除历史'])
    expect(save(form).steps.flatMap(({ commands }) => commands)).toEqual([])
  })

  test('from an older one: its clean-up becomes a card, and its place on the server stays', () => {
    const upload: DeployStep = { id: 'st_u', kind: 'upload', name: '上传文件', commands: [], notes: [] }
    const older = stored({ steps: [upload], uploadPath: '/srv/app', keepDays: 7, backupRoot: '/data/backup' })
    const saved = save(openEditorForm(older), older)
    expect(saved.steps.map(({ params }) => params)).toEqual([
      { dest: '/srv/app' },
      { root: '/data/backup', mode: 'days', count: 5, days: 7, prefix: '订单服务' },
    ])
    expect(saved).toMatchObject({ uploadPath: '/srv/app', keepVersions: 0, keepDays: 0 })
  })

  test('again as it was saved, with the build that was chosen for the upload', () => {
    let form = addCard(formOf(card('upload', { dest: '/srv/app' })), 'build', 5)
    form = changeBuild({ ...form, uploadBind: 'build_5' }, 'build_5', { dir: ' "/code/admin"', cmd: 'npm run build' })
    const saved = save(form)
    expect(saved).toMatchObject({
      localArtifactDir: '/code/admin',
      localBuildCmd: 'npm run build',
      uploadBind: 'build',
    })
    const again = openEditorForm(saved)
    expect(again.builds).toEqual([
      { id: 'build', name: '本地编译', dir: '/code/admin', cmd: 'npm run build', artifact: '' },
    ])
    expect(save(again, saved).flowOrder).toEqual(saved.flowOrder)
  })
})

test('what a run corrected meanwhile stays, unless the user changed the same card', () => {
  const steps = [card('restart', { cmdsText: 'sh rn.sh' }), card('restart', { cmdsText: 'sh stp.sh' })]
  const opened = save(openEditorForm(stored({ steps, localBuildCmd: 'mke' })))
  const correct = (step: DeployStep, cmdsText: string) => ({ ...step, commands: [cmdsText], params: { cmdsText } })
  const [run, stop] = opened.steps as [DeployStep, DeployStep]
  const corrected = {
    ...opened,
    localBuildCmd: 'make',
    steps: [correct(run, 'sh run.sh'), correct(stop, 'sh stop.sh')],
  }
  const renamed = changeParams({ ...openEditorForm(opened), name: '新名' }, run.id, { waitSec: 900 })
  const form = changeParams(renamed, stop.id, { cmdsText: 'sh halt.sh' })
  const saved = keepCorrections(save(form, opened), opened, corrected)
  expect(saved).toMatchObject({ name: '新名', localBuildCmd: 'make' })
  expect(saved.steps.map(({ commands, params }) => [...commands, params?.cmdsText])).toEqual([
    ['sh run.sh', 'sh run.sh'],
    ['sh halt.sh', 'sh halt.sh'],
  ])
  expect(saved.steps[0]?.params?.waitSec).toBe(900)
})

describe('cards are shown in the order in which they run', () => {
  test('also after a card was added to an arranged flow', () => {
    let form = formOf(card('backup'), card('upload'), card('restart'), card('health'))
    form = moveCard(form, idOf(form, '健康检查'), { referenceId: idOf(form, '启动服务'), place: 'before' })
    form = addCard(form, 'update')
    expect(shown(form).slice(1)).toEqual(form.steps.map(({ name }) => name))
    expect(shown(form)).toContain('更新部署')
  })

  test('whatever the stored arrangement says', () => {
    const steps = [card('backup'), card('upload')]
    const form = openEditorForm(stored({ steps, flowOrder: [steps[1]!.id, 'build', steps[0]!.id], localBuildCmd: 'x' }))
    expect(shown(form)).toEqual(['云端备份', '本地编译', '上传文件'])
  })

  test('and dragging among the cards of a restart leaves the hidden ones in their places', () => {
    let form = formOf(card('restart'), card('backup'), card('health'), card('gc'), card('custom'))
    form = changeSource(form, 'none')
    expect(shown(form)).toEqual(['启动服务', '健康检查', '自定义'])
    form = moveCard(form, idOf(form, '自定义'), { referenceId: idOf(form, '启动服务'), place: 'before' })
    expect(form.steps.map(({ kind }) => kind)).toEqual(['custom', 'backup', 'restart', 'gc', 'health'])
  })
})

test('a source tab changes what is shown and brings the upload back, nothing else', () => {
  const form = changeSource(changeSource(formOf(card('backup'), card('restart')), 'none'), 'local')
  expect(form.steps.map(({ kind }) => kind)).toEqual(['backup', 'upload', 'restart'])
  expect(form.steps[1]?.params).toEqual({ dest: '' })
})

test.each<[string, DeployStep, string[], object]>([
  [
    'a folder and commands',
    card('restart', { dir: '/old', waitSec: 900 }),
    ['cd /srv', './run.sh'],
    { dir: '/srv', cmdsText: './run.sh', waitSec: 900 },
  ],
  [
    'commands alone',
    card('restart', { dir: '/old' }),
    ['./run.sh', 'tail x'],
    { dir: '/old', cmdsText: './run.sh\ntail x' },
  ],
  ['a folder alone', card('update', { dir: '/old' }), ['cd /srv'], { dir: '', cmdsText: 'cd /srv' }],
])('a rehearsal fills a card: %s', (_what, step, commands, params) => {
  const form = applyRehearsal(formOf(step), step.id, { commands, notes: [] })
  expect(form.steps[0]?.params).toEqual(params)
})

test('the folder for backups is cleaned up too, unless another was chosen', () => {
  const backup = card('backup')
  const form = setBackupRoot(formOf(backup, card('gc', { root: '/other' }), card('gc')), backup.id, '/data/backup')
  expect(form.steps.map(({ params }) => params?.root)).toEqual([undefined, '/other', '/data/backup'])
  expect(form.steps[2]?.commands[1]).toContain('cd /data/backup && ')
})

test.each([
  ['0', 600],
  ['10', 30],
  ['5000', 1800],
  ['', 600],
  ['45.9', 45],
])('waits as long as a service may take: %s', (text, seconds) => {
  expect(wholeNumber(text, 600, 30, 1800)).toBe(seconds)
})

test('a change takes the mark of the last check away, a new name does not', () => {
  const verified = { ...formOf(card('restart', { cmdsText: 'x' })), verifiedAt: 5 }
  const { id } = verified.steps[0]!
  expect(save({ ...verified, name: 'neu' }).verifiedAt).toBe(5)
  expect(changeParams(verified, id, { cmdsText: 'y' }).verifiedAt).toBeUndefined()
  expect(removeCard(verified, id).verifiedAt).toBeUndefined()
})

describe('the check finds', () => {
  const upload = (dest = '/srv/app') => card('upload', { dest })
  const restart = (cmdsText: string, dir = '/srv/app') => card('restart', { cmdsText, dir })
  const backup = () => card('backup', { srcDir: '/srv/app', backupRoot: '/data/backup' })
  const gc = (root: string) => card('gc', { root })
  test.each<[string, DeployStep[], RegExp | undefined]>([
    [
      'nothing in a whole flow',
      [backup(), upload(), card('update', { dir: '/srv/app' }), restart('sh run.sh')],
      undefined,
    ],
    ['a card begun and left', [upload(), card('backup', { srcDir: '/srv/app' })], /1 张卡片还没填完：云端备份/],
    ['no fault in a site without a service', [upload(), card('restart'), card('health'), card('gc')], undefined],
    ['a flow that does nothing', [card('restart'), card('health')], /什么也不会做/],
    ['a container without a name', [upload(), restart('docker restart -t 30')], /「docker restart -t 30」没写容器名/],
    ['no fault in a named container', [upload(), restart('docker restart -t 30 web')], undefined],
    ['that also behind others', [upload(), restart('sleep 1 && sudo docker restart')], /「sleep .*」没写容器名/],
    ['a name still to be filled in', [upload(), restart('docker restart <容器名>')], /占位符/],
    ['a script that is not there', [upload(), restart('./restart.sh', '')], /相对路径/],
    ['a program that is not there', [upload(), restart('nohup java -Xmx1g -jar a.jar &', '')], /相对路径/],
    ['no fault in a full path', [upload(), restart('sh /srv/app/restart.sh', '')], undefined],
    ['no fault where it is entered before', [upload(), restart('cd /srv/app\n./restart.sh', '')], undefined],
    ['a folder without its beginning', [upload('srv/app')], /「srv\/app」不是完整路径/],
    ['an archive that nobody unpacks', [upload('/srv/app/site.zip')], /压缩包（\/srv\/app\/site.zip）/],
    ['no fault where it is unpacked', [upload('/srv/app/site.zip'), restart('unzip -o site.zip')], undefined],
    ['no fault where tar does it', [upload('/srv/app/site.tar.gz'), restart('tar zxvf site.tar.gz')], undefined],
    ['an upload before the backup', [upload(), backup()], /排在「云端备份」之前/],
    ['an upload after the update', [card('update', { dir: '/srv' }), upload()], /排在「更新部署」之后/],
    [
      'a backup into itself',
      [card('backup', { srcDir: '/srv/app/', backupRoot: '/srv/app/old' }), upload()],
      /备份目录在要备份的目录里面/,
    ],
    ['a clean-up of the running service', [upload(), gc('/srv')], /包含部署目录/],
    ['no fault beside it', [upload(), gc('/srv/app-backup')], undefined],
    ['a clean-up of everything', [upload(), gc('/')], /还没填完：删除历史/],
  ])('%s', (_what, steps, fault) => {
    const faults = runStructuralCheck(formOf(...steps), {
      profile: undefined,
      remoteDir: '',
      home: '/home/deploy',
    }).filter(({ tone }) => tone === 'bad')
    if (fault) expect(faults.map(({ text }) => text).join('\n')).toMatch(fault)
    else expect(faults).toEqual([])
  })
})

test.each([
  ['cd bin && java -jar app.jar', 'cd bin && nohup java -jar app.jar &'],
  ['node app.js; # the shop', 'nohup node app.js &'],
  ['node app.js &', undefined],
  ['echo "java -jar app.jar"', undefined],
])('%s keeps the command line to itself, unless it is typed as %s', (cmdsText, better) => {
  const items = runStructuralCheck(formOf(card('restart', { cmdsText, dir: '/srv/app' })), {
    profile: undefined,
    remoteDir: '',
    home: '/home/deploy',
  })
  expect(items.find(({ text }) => text.includes('占住命令行'))?.suggestion?.split('：')[1]).toBe(better)
})

test.each<[string, Partial<BuildCard>, RegExp, Partial<ProjectProfile>?]>([
  ['nothing is built and nothing is there', {}, /bad 不知道要上传什么/],
  ['its folder is gone', { artifact: 'dist' }, /bad 这台电脑上没有/, { isMissing: true }],
  ['something is built', { cmd: 'npm run build' }, /warn 看不出编译会产出什么/],
  ['the user has said it', { artifact: 'server.js' }, /ok 要上传的产物：server.js/],
])('the check says beforehand whether a run knows what to upload: %s', (_what, fields, line, more) => {
  const form = formOf(card('upload', { dest: '/srv/app' }))
  const profile: ProjectProfile = {
    kind: 'frontend',
    label: 'Node 项目',
    artifactKind: 'unknown',
    evidence: [],
    ...more,
  }
  const items = runStructuralCheck(changeBuild(form, 'build', fields), { profile, remoteDir: '', home: '/home/deploy' })
  expect(items.map(({ tone, text }) => `${tone} ${text}`).join('\n')).toMatch(line)
})

test('the model is told the flow as it will run', () => {
  const form = changeParams(formOf(card('upload', { dest: '/srv/site' }), card('restart')), '', {})
  const restart = form.steps[1]!.id
  const text = buildReviewPlanText(
    changeParams(form, restart, { dir: '/srv/my app', cmdsText: 'docker restart web' }),
    {
      server: undefined,
      profile: undefined,
      deployDir: '/srv/site',
      isProven: false,
    },
  )
  expect(text).toContain('发布编排「订单服务」→ 服务器 （未选）')
  expect(text).toContain('1. 上传文件：把本地编译产物覆盖到 /srv/site')
  expect(text).toContain("cd '/srv/my app'\ndocker restart web")
  expect(text).toContain('编排里用到的能力：docker')
  expect(text).toContain('删除历史：未启用')
})
