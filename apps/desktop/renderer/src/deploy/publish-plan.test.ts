import type { DeployStep, DeployStepParams, DeployTarget } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { makeDeployStep, stepParamsToCommands } from './deploy-model.ts'
import { planPublish } from './publish-plan.ts'
import { targetOf } from './records.test-support.ts'

const card = (kind: DeployStep['kind'], params: DeployStepParams): DeployStep => {
  const step = { ...makeDeployStep(kind), params: { ...makeDeployStep(kind).params, ...params } }
  return { ...step, ...stepParamsToCommands(step) }
}
const backup = (srcDir: string) =>
  card('backup', { srcDir, backupRoot: '/data/backup', scope: 'all', note: '移动备份' })
const upload = card('upload', { dest: '/srv/app/app.jar' })
const local = { source: 'local', localArtifactDir: '/code' } as const

test.each<[string, Partial<DeployTarget>, boolean]>([
  ['a backup of the folder', { ...local, steps: [backup('/srv/app'), upload] }, true],
  [
    'one whose home folder is written in full',
    { ...local, steps: [backup('/home/deploy/app'), card('upload', { dest: '~/app' })] },
    true,
  ],
  [
    'one of a folder of that name in another home',
    { ...local, steps: [backup('/srv/deploy/app'), card('upload', { dest: '~/app' })] },
    false,
  ],
  ['none', { ...local, steps: [upload, card('restart', { cmdsText: './run.sh' })] }, false],
  ['one that comes too late', { ...local, steps: [upload, backup('/srv/app')] }, false],
  ['one of another folder', { ...local, steps: [backup('/srv/application'), upload] }, false],
  ['an upload before all else', { ...local, uploadPath: '/srv/app', steps: [backup('/srv/app')] }, false],
  ['no upload at all', { source: 'none', steps: [card('restart', { cmdsText: './run.sh' })] }, true],
])('says whether what an upload overwrites is copied first: %s', (_what, fields, isCopied) => {
  expect(planPublish(targetOf('t', fields), '/home/deploy').isCopied).toBe(isCopied)
})

test('names the cards that do something, and what becomes of the project', () => {
  const steps = [backup('/srv/app'), upload, card('health', {})]
  const plan = planPublish(targetOf('t', { ...local, localBuildCmd: 'make', steps }), '/home/deploy')
  expect(plan).toMatchObject({
    source: 'built',
    steps: ['云端备份', '上传文件'],
    uploadsTo: ['/srv/app/app.jar'],
    isMoved: true,
  })
  expect(planPublish(targetOf('t', { source: 'none', steps }), '/home/deploy')).toMatchObject({
    source: undefined,
    uploadsTo: [],
  })
})
