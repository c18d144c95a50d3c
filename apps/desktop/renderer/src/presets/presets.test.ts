import {
  agentOf,
  type PresetGroup,
  presetGroupFromStore,
  presetGroupToStore,
  read,
  type SessionPreset,
  termPresetGroup,
} from '@kelvaron/shared'
import { describe, expect, test } from 'vitest'
import { requestForAgent, requestForPane } from '../terminals/open-requests.ts'
import { type PaneRecord, paneFromInfo } from '../terminals/panes.ts'
import {
  formOfPreset,
  isComplete,
  newPresetForm,
  presetDraftFromSession,
  presetOfForm,
  putPreset,
  withLogin,
} from './preset-form.ts'
import { countPresetUse, frequentPresets, type PresetUses, prunePresetUses } from './preset-freq.ts'
import { presetSubtitle, sortPresetSessions } from './preset-types.ts'

function preset(id: string, rest: Partial<SessionPreset> = {}): SessionPreset {
  return { id, name: id, command: '', cwd: '', color: '', type: 'local', permMode: 'confirm', ...rest }
}
const group = (id: string, ...sessions: SessionPreset[]): PresetGroup => ({ id, name: `组${id}`, sessions })
const login = preset('ssh', {
  type: 'ssh',
  ssh: { host: 'h', port: 2222, user: 'root', passwordEnc: 'c2VjcmV0' },
})

describe('stored presets', () => {
  test('odd records read as something usable, and good ones come back unchanged', () => {
    const stored = {
      id: 'g',
      name: 'G',
      sessions: [
        { id: '1', name: 'a', type: 'shell', permMode: 'yolo', color: null, sshPort: 0 },
        null,
        { id: '2', name: 'b', type: 'cli', cliCmd: null, command: 'x' },
        { id: '3', name: 'c', type: 'local', sshHost: 'h', sshPort: 0, sshUser: null },
      ],
    }
    const presets = presetGroupFromStore(read(termPresetGroup, stored)!).sessions
    expect(presets).toEqual([
      preset('1', { name: 'a' }),
      preset('2', { name: 'b', type: 'cli', command: 'x' }),
      preset('3', { name: 'c', ssh: { host: 'h', user: '' } }),
    ])
    expect(presets.map(presetSubtitle)).toEqual(['—', '—', '—'])
    for (const sessions of [undefined, null]) {
      expect(presetGroupFromStore(read(termPresetGroup, { id: 'g', name: 'G', sessions })!).sessions).toEqual([])
    }
    const good = group('g', login, preset('agent', { type: 'cli', cli: { cmd: 'claude -c' }, color: '#f87171' }))
    expect(presetGroupFromStore(presetGroupToStore(good))).toEqual(good)
  })

  test.each([
    [{ host: 'h', port: 22, user: 'u' }, 'u@h'],
    [{ host: 'h', port: 2222, user: 'u' }, 'u@h:2222'],
    [{ host: 'h' }, 'h'],
  ])('%o reads %s', (ssh, text) => expect(presetSubtitle(preset('1', { type: 'ssh', ssh }))).toBe(text))

  test('they are shown by name, with its numbers as numbers', () => {
    const saved = group('a', ...['支付 10', '支付 9', '订单', 'web10', 'web9'].map((name) => preset(name)))
    expect(sortPresetSessions(saved).map(({ name }) => name)).toEqual(['订单', '支付 9', '支付 10', 'web9', 'web10'])
  })
})

describe('the form', () => {
  test.each([
    ['claude --resume', 'claude'],
    ['codex exec "任务描述"', 'codex'],
    ['claude.exe -c', 'claude'],
    ['my-agent', undefined],
    ['', undefined],
  ])('%s belongs to %s', (command, key) => expect(agentOf(command)?.key).toBe(key))

  test('a login edited without a password keeps the stored one; another kind drops the login', () => {
    const form = formOfPreset(login, 'g')
    expect(form.sshPassword).toBe('')
    expect(presetOfForm(form, 'ssh', login.ssh?.passwordEnc)).toEqual(login)
    expect(presetOfForm({ ...form, type: 'local' }, 'ssh', login.ssh?.passwordEnc)).not.toHaveProperty('ssh')
  })

  test('the name of a login follows what is typed, until the user gives it one', () => {
    const typed = ['d', 'de', 'dev'].reduce((form, sshHost) => withLogin(form, { sshHost }), newPresetForm('g'))
    expect(typed.name).toBe('dev')
    expect(withLogin(typed, { sshUser: 'root' }).name).toBe('root@dev')
    expect(withLogin({ ...typed, name: '开发机' }, { sshHost: 'other' }).name).toBe('开发机')
  })

  test('a login may be pasted as its console shows it', () => {
    const saved = (sshHost: string) =>
      presetOfForm(withLogin({ ...newPresetForm('g'), type: 'ssh' }, { sshHost }), '1', undefined)
    const ssh = { host: 'dev', user: 'root', port: 2222 }
    expect(saved('ssh -p 2222 root@dev')).toMatchObject({ name: 'root@dev', ssh })
    const withKey = 'ssh -i k.pem root@dev'
    expect(saved(withKey).ssh, 'a key that nobody would use isn’t dropped unseen').toEqual({ host: withKey })
  })

  test('a running terminal becomes a form that lacks only its name', () => {
    const ssh = { cwd: '', kind: 'ssh', meta: { host: 'h', port: 2222 }, permMode: 'auto' } as const
    const form = presetDraftFromSession(ssh, 'g')
    expect(form).toMatchObject({ type: 'ssh', sshHost: 'h', sshPort: '2222', permMode: 'auto', name: '' })
    expect(isComplete(form)).toBe(false)
    expect(isComplete({ ...form, name: 'x' })).toBe(true)
  })

  test('changing the group moves the preset to its end', () => {
    const groups = [group('a', preset('1'), preset('2')), group('b', preset('3'))]
    const moved = putPreset(groups, preset('1', { name: 'neu' }), 'b')
    expect(moved.map(({ sessions }) => sessions.map(({ name }) => name))).toEqual([['2'], ['3', 'neu']])
    expect(putPreset(groups, preset('1'), 'gone')).toBe(groups)
  })
})

test('the seventh opened preset drops the oldest, a deleted one goes', () => {
  const opened = ['1', '2', '3', '1', '4', '5', '6', '7']
  const uses = opened.reduce<PresetUses>((table, id, at) => countPresetUse(table, id, at), {})
  const groups = [group('a', ...['1', '3', '4', '5', '6'].map((id) => preset(id))), group('b', preset('7'))]
  expect(frequentPresets(uses, groups).map((entry) => entry.preset.id)).toEqual(['7', '6', '5', '4', '1', '3'])
  expect(Object.keys(prunePresetUses(uses, [group('b', preset('7'))]))).toEqual(['7'])
})

describe('opening', () => {
  const agent = (id: string) =>
    preset(id, { type: 'cli', cwd: 'D:\\Code\\Shop\\', cli: { cmd: 'claude  -c' }, permMode: 'auto' })

  const byHand = (folder: string, presets: readonly PresetGroup[], panes: readonly PaneRecord[] = []) =>
    requestForAgent('claude -c', folder, { presets, panes })

  test('an agent started by hand takes the preset of its folder and command only when there is one', () => {
    const one = byHand('d:/code/shop', [group('a', agent('1'))])
    expect(one.opts).toMatchObject({ presetId: '1', label: '1', permMode: 'auto', group: '组a' })
    const two = byHand('d:/code/shop', [group('a', agent('1'), agent('2'))])
    expect(two.opts).toMatchObject({ label: 'Claude Code', permMode: 'confirm' })
    expect(two.opts).not.toHaveProperty('presetId')
    expect(byHand(' ', [group('a', { ...agent('1'), cwd: '' })]).opts.presetId).toBeUndefined()
  })

  test('an agent at work in another project too is named with its folder', () => {
    const open = { label: 'Claude Code', cwd: 'D:\\code\\shop' } as PaneRecord
    const labels = ['"D:\\code\\shop"', 'd:/code/blog/', ''].map((folder) => byHand(folder, [], [open]).opts.label)
    expect(labels).toEqual(['Claude Code', 'blog · Claude Code', 'Claude Code'])
    const namesake = { label: 'web · Claude Code', cwd: '/code/shop/web' } as PaneRecord
    expect(byHand('/code/blog/web', [], [open, namesake]).opts.label).toBe('blog/web · Claude Code')
  })

  test('a restart after a reload finds command and password in the preset', () => {
    const pane = paneFromInfo({
      sessionId: 'x',
      cwd: '/root',
      label: '改过的名字',
      cols: 80,
      rows: 24,
      kind: 'ssh',
      permMode: 'off',
      idleTimeoutMs: 0,
      doneNotify: false,
      presetId: 'ssh',
      providerId: null,
      effectiveProviderId: null,
    })
    expect(requestForPane(pane, [group('a', login)])).toMatchObject({
      cwd: '',
      opts: { sshPasswordEnc: 'c2VjcmV0', label: '改过的名字', permMode: 'off', idleTimeoutMs: 0, doneNotify: false },
    })
  })
})
