/*
 * Offers the kinds of step card that can be added to a deployment, with the number already present
 * on each. The fixed list is joined on every render with what the form says: whether the kind fits
 * the chosen source, and how many cards of it there are. A pick only tells the parent; the new
 * count appears once the parent passes the changed form back.
 */
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import { STEP_ICONS } from './EditorBlocks.tsx'
import { type AddedCard, type EditorForm, SECOND_RESTART } from './target-editor-state.ts'

interface StepAdderEntry {
  readonly card: AddedCard
  readonly label: string
  readonly hint: string
  readonly icon: IconName
  /** Belongs to the other tab. */
  readonly isOff: boolean
  readonly count: number
}

/**
 * The order here is the order on screen. What depends on the form is left out and added at render
 * time.
 */
const ENTRIES: readonly Omit<StepAdderEntry, 'isOff' | 'count'>[] = [
  {
    card: 'build',
    label: '本地编译',
    hint: '本地项目目录 + 编译操作（可添加多张，上传文件里选择用哪张）',
    icon: STEP_ICONS.build,
  },
  { card: 'backup', label: '云端备份', hint: '目标目录 → 备份目录 + 说明', icon: STEP_ICONS.backup },
  { card: 'upload', label: '上传文件', hint: '选择本地编译 → 上传目标', icon: STEP_ICONS.upload },
  { card: 'update', label: '更新部署', hint: '部署所在目录（工作目录）', icon: STEP_ICONS.update },
  { card: 'restart', label: '启动服务', hint: '工作目录 + 重启命令（AI 可生成）', icon: STEP_ICONS.restart },
  { card: 'health', label: '健康检查', hint: '检查链接 + 预期结果', icon: STEP_ICONS.health },
  {
    card: 'gc',
    label: '删除历史',
    hint: '按数量/按时间清理历史版本（可加多张，清理不同模块）',
    icon: STEP_ICONS.gc,
  },
  { card: 'restart2', label: SECOND_RESTART, hint: '再加一张重启卡（同启动服务）', icon: STEP_ICONS.restart },
  { card: 'custom', label: '执行命令', hint: '自由命令，点「模仿命令」照着做一遍', icon: STEP_ICONS.custom },
]

/**
 * Cards that can be used without a project source. With source 'none', build, backup, upload,
 * update and gc are shown but disabled.
 */
const ANY_TAB = new Set<AddedCard>(['restart', 'health', 'restart2', 'custom'])

interface StepAdderDialogProps {
  readonly form: EditorForm
  readonly onPick: (card: AddedCard) => void
  readonly onClose: () => void
}

/** Stays open, so that several cards can be added in a row. */
export function StepAdderDialog({ form, onPick, onClose }: StepAdderDialogProps) {
  const entries: StepAdderEntry[] = ENTRIES.map((entry) => ({
    ...entry,
    isOff: form.source === 'none' && !ANY_TAB.has(entry.card),
    count: countOf(form, entry.card),
  }))
  return (
    <Dialog
      title="添加步骤"
      width={640}
      onClose={onClose}
      footer={
        <Button size="l" onClick={onClose}>
          取消
        </Button>
      }
    >
      <div className="adder">
        {entries.map(({ card, label, hint, icon, isOff, count }, at) => {
          // A disabled card says where it belongs in place of its hint, both as tooltip and as
          // text.
          const note = isOff ? '属于「项目发布」页签' : hint
          return (
            <button
              key={card}
              type="button"
              className="adder__card"
              title={note}
              disabled={isOff}
              data-first-focus={at === 0 ? '' : undefined}
              onClick={() => onPick(card)}
            >
              <span className="line">
                <Icon name={icon} />
                <span className="grow">{label}</span>
                {count > 0 ? <span className="count">{count}</span> : null}
              </span>
              <small>{note}</small>
            </button>
          )
        })}
      </div>
    </Dialog>
  )
}

/**
 * Builds are kept apart from the steps, and count as 0 while the source is 'none', whatever the
 * form still holds of them.
 */
function countOf({ source, builds, steps }: EditorForm, card: AddedCard): number {
  if (card === 'build') return source === 'none' ? 0 : builds.length
  if (card === 'restart' || card === 'restart2') {
    // Both restart cards have the kind 'restart', and the name SECOND_RESTART alone tells them
    // apart. Two restart steps, one of them with that name, give 1 for each entry.
    const isSecond = card === 'restart2'
    return steps.filter(({ kind, name }) => kind === 'restart' && (name === SECOND_RESTART) === isSecond).length
  }
  // Works because the remaining card names are also step kinds.
  return steps.filter(({ kind }) => kind === card).length
}
