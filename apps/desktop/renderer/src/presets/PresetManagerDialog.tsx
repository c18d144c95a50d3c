import './presets.css'
import {
  findPreset,
  groupOfPreset,
  makePresetId,
  moveBeside,
  type PresetGroup,
  type SessionPreset,
} from '@kelvaron/shared'
import { useLayoutEffect, useState } from 'react'
import { isComposed } from '../base/composed-key.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { ConfirmDialog, Dialog } from '../widgets/Dialog.tsx'
import { useLeaving } from '../widgets/Leaving.tsx'
import { PresetFormDialog } from './PresetFormDialog.tsx'
import { PresetTree } from './PresetTree.tsx'
import { formOfPreset, newPresetForm, type PresetForm, presetOfForm, putPreset, withoutPreset } from './preset-form.ts'
import type { PresetEdit } from './preset-types.ts'

interface PresetManagerDialogProps {
  readonly open: boolean
  readonly presets: readonly PresetGroup[]
  readonly onChange: (edit: PresetEdit) => void
  readonly onOpenPreset: (preset: SessionPreset) => void
  /** Opens the form for a new preset, filled with this, as soon as the dialog opens. */
  readonly initialDraft: PresetForm | undefined
  readonly onSessionCreated: (preset: SessionPreset) => void
  readonly onClose: () => void
}

/** A group or a preset; their ids differ. */
type Selection = { readonly kind: 'group' | 'session'; readonly id: string } | null

/** What lies over the list. */
type Task =
  | { readonly kind: 'form'; readonly form: PresetForm; readonly preset?: SessionPreset }
  | { readonly kind: 'name'; readonly group?: PresetGroup }
  | { readonly kind: 'delete'; readonly selected: NonNullable<Selection>; readonly question: string }
  | null

/** All saved sessions in their groups: open, create, edit, order and delete them. */
export function PresetManagerDialog(props: PresetManagerDialogProps) {
  // Which groups are folded outlives the dialog.
  const [folded, setFolded] = useState<ReadonlySet<string>>(new Set())
  return props.open ? <PresetManager {...props} folded={folded} onFold={setFolded} /> : null
}

interface PresetManagerProps extends PresetManagerDialogProps {
  readonly folded: ReadonlySet<string>
  readonly onFold: (folded: ReadonlySet<string>) => void
}

function PresetManager(props: PresetManagerProps) {
  const { presets: groups, onChange, onOpenPreset, initialDraft, onSessionCreated, onClose, folded, onFold } = props
  const [selected, setSelected] = useState<Selection>(null)
  const [task, setTask] = useState<Task>(null)
  const endTask = () => setTask(null)

  // Once this dialog stands, so that the form lies above it.
  useLayoutEffect(() => {
    if (initialDraft) setTask({ kind: 'form', form: initialDraft })
  }, [initialDraft])

  const group = selected?.kind === 'group' ? groups.find(({ id }) => id === selected.id) : undefined
  const preset = selected?.kind === 'session' ? findPreset(groups, selected.id) : undefined

  function fold(groupId: string) {
    onFold(new Set(folded.has(groupId) ? [...folded].filter((id) => id !== groupId) : [...folded, groupId]))
  }

  function createPreset() {
    const place = group ?? groupOfPreset(groups, preset?.id) ?? groups[0]
    setTask({ kind: 'form', form: newPresetForm(place?.id ?? '') })
  }

  function editPreset(edited: SessionPreset) {
    const place = groupOfPreset(groups, edited.id)
    setTask({ kind: 'form', form: formOfPreset(edited, place?.id ?? ''), preset: edited })
  }

  function askToDelete() {
    if (!selected) return
    if (group) setTask({ kind: 'delete', selected, question: `删除分组「${group.name}」及其下所有会话？` })
    if (preset) setTask({ kind: 'delete', selected, question: `删除会话「${preset.name}」？` })
  }

  function savePreset(form: PresetForm, passwordEnc: string | undefined, edited: SessionPreset | undefined) {
    const id = edited?.id ?? makePresetId('s')
    const saved = presetOfForm(form, id, passwordEnc ?? edited?.ssh?.passwordEnc)
    onChange((current) => putPreset(current, saved, form.groupId))
    endTask()
    if (edited) setSelected({ kind: 'session', id })
    else onSessionCreated(saved)
  }

  function saveName(name: string, renamed: PresetGroup | undefined) {
    onChange((current) =>
      renamed
        ? current.map((entry) => (entry.id === renamed.id ? { ...entry, name } : entry))
        : [...current, { id: makePresetId('g'), name, sessions: [] }],
    )
    endTask()
  }

  function remove({ kind, id }: NonNullable<Selection>) {
    onChange((current) => (kind === 'group' ? current.filter((entry) => entry.id !== id) : withoutPreset(current, id)))
    setSelected(null)
    endTask()
  }

  return (
    <Dialog
      title="会话管理"
      width={640}
      className="sessions"
      closeButton
      onClose={onClose}
      footer={
        <>
          <span className="hint grow">双击会话直接打开</span>
          <Button size="l" onClick={onClose}>
            关闭
          </Button>
          <Button size="l" look="primary" disabled={!preset} onClick={() => preset && onOpenPreset(preset)}>
            打开
          </Button>
        </>
      }
    >
      <div className="sessions__tools">
        <Button
          icon="plus"
          title={groups.length > 0 ? '新建会话' : '先新建一个分组'}
          disabled={groups.length === 0}
          onClick={createPreset}
        >
          新建会话
        </Button>
        <Button icon="folder" onClick={() => setTask({ kind: 'name' })}>
          新建分组
        </Button>
        <Button
          look="quiet"
          disabled={!group && !preset}
          onClick={() => {
            if (group) setTask({ kind: 'name', group })
            if (preset) editPreset(preset)
          }}
        >
          编辑
        </Button>
        <Button look="quiet-danger" disabled={!selected} onClick={askToDelete}>
          删除
        </Button>
      </div>
      <div className="sessions__count">
        <span className="grow">所有会话（{groups.reduce((sum, { sessions }) => sum + sessions.length, 0)}）</span>
        <IconButton size="s" icon="expand-all" label="展开全部" onClick={() => onFold(new Set())} />
        <IconButton
          size="s"
          icon="collapse-all"
          label="合并全部"
          onClick={() => onFold(new Set(groups.map(({ id }) => id)))}
        />
      </div>
      <PresetTree
        groups={groups}
        selectedId={selected?.id}
        folded={folded}
        onSelect={(kind, id) => setSelected({ kind, id })}
        onFold={fold}
        onMoveGroup={(groupId, drop) => onChange((current) => moveBeside(current, groupId, drop))}
        onOpen={onOpenPreset}
        onEdit={editPreset}
        onRename={(renamed) => setTask({ kind: 'name', group: renamed })}
        onDelete={askToDelete}
      />

      {task?.kind === 'form' ? (
        <PresetFormDialog
          groups={groups}
          initial={task.form}
          isEditing={task.preset !== undefined}
          onSave={(form, passwordEnc) => savePreset(form, passwordEnc, task.preset)}
          onClose={endTask}
        />
      ) : null}
      {task?.kind === 'name' ? (
        <GroupNameDialog group={task.group} onSave={(name) => saveName(name, task.group)} onClose={endTask} />
      ) : null}
      {task?.kind === 'delete' ? (
        <ConfirmDialog title="删除确认" confirm="删除" danger onConfirm={() => remove(task.selected)} onClose={endTask}>
          {task.question}
        </ConfirmDialog>
      ) : null}
    </Dialog>
  )
}

interface GroupNameDialogProps {
  readonly group: PresetGroup | undefined
  readonly onSave: (name: string) => void
  readonly onClose: () => void
}

function GroupNameDialog({ group, onSave, onClose }: GroupNameDialogProps) {
  const [name, setName] = useState(group?.name ?? '')
  const save = () => {
    if (name.trim()) onSave(name.trim())
  }
  const { leave, question } = useLeaving({
    hasUnsavedWork: () => name !== (group?.name ?? ''),
    missing: name.trim() ? [] : ['分组名称'],
    onSave: save,
    onLeave: onClose,
  })
  return (
    <Dialog
      title={group ? '重命名分组' : '新建分组'}
      width={360}
      onClose={leave}
      footer={
        <>
          <Button size="l" onClick={leave}>
            取消
          </Button>
          <Button size="l" look="primary" disabled={!name.trim()} onClick={save}>
            保存
          </Button>
        </>
      }
    >
      <input
        className="field field--l"
        aria-label="分组名称"
        placeholder="分组名称"
        value={name}
        onChange={(event) => setName(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && !isComposed(event.nativeEvent)) save()
        }}
      />
      {question}
    </Dialog>
  )
}
