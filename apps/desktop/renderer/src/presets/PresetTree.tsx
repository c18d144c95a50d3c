import type { DropPlace, PresetGroup, SessionPreset } from '@kelvaron/shared'
import type { KeyboardEvent } from 'react'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { moveFocus } from '../widgets/layers.ts'
import { useItemDrag } from '../widgets/use-item-drag.ts'
import { PresetTypeIcon } from './PresetTypeIcon.tsx'
import { presetSubtitle, sortPresetSessions } from './preset-types.ts'

interface PresetTreeProps {
  readonly groups: readonly PresetGroup[]
  readonly selectedId: string | undefined
  readonly folded: ReadonlySet<string>
  readonly onSelect: (kind: 'group' | 'session', id: string) => void
  readonly onFold: (groupId: string) => void
  readonly onMoveGroup: (groupId: string, drop: DropPlace) => void
  readonly onOpen: (preset: SessionPreset) => void
  readonly onEdit: (preset: SessionPreset) => void
  readonly onRename: (group: PresetGroup) => void
  readonly onDelete: () => void
}

/** Groups and their sessions as a table that folds. Groups are ordered by dragging. */
export function PresetTree(props: PresetTreeProps) {
  const { groups, selectedId, folded, onSelect, onFold, onMoveGroup, onOpen, onEdit, onRename, onDelete } = props
  const drag = useItemDrag(
    groups.map(({ id }) => id),
    (groupId, drop) => drop && onMoveGroup(groupId, drop),
  )

  function onKeyDown(event: KeyboardEvent<HTMLElement>, onEnter: () => void) {
    if (event.target !== event.currentTarget) return
    if (event.key === 'Enter') onEnter()
    else if (event.key === 'Delete') onDelete()
    else if (event.currentTarget.parentElement) moveFocus(event, event.currentTarget.parentElement)
  }

  return (
    <>
      <div className="sessions__head">
        <span>名称</span>
        <span>初始命令</span>
        <span>执行目录</span>
      </div>
      <div className="sessions__list" role="tree" aria-label="会话">
        {groups.length === 0 ? <p className="sessions__none">还没有分组，点上方「新建分组」开始</p> : null}
        {groups.map((group) => {
          const isFolded = folded.has(group.id)
          const mark = drag.markOn(group.id)
          return [
            <div
              key={group.id}
              role="treeitem"
              tabIndex={0}
              aria-selected={selectedId === group.id}
              aria-expanded={!isFolded}
              className={classNames(
                'sessions__row sessions__row--group',
                drag.dragged === group.id && 'is-ghost',
                mark && `is-drop-${mark}`,
              )}
              title="拖动排序；双击展开/合并"
              onFocus={() => onSelect('group', group.id)}
              onClick={() => onSelect('group', group.id)}
              onDoubleClick={() => onFold(group.id)}
              onKeyDown={(event) => onKeyDown(event, () => onFold(group.id))}
              draggable
              onDragStart={(event) => drag.start(event, group.id)}
              onDragOver={(event) => drag.over(event, group.id)}
              onDragLeave={(event) => drag.leave(event, group.id)}
              onDrop={drag.drop}
              onDragEnd={drag.end}
            >
              <span>
                <RowButton
                  icon={isFolded ? 'chevron-right' : 'chevron-down'}
                  label={isFolded ? '展开' : '合并'}
                  onClick={() => onFold(group.id)}
                />
                <Icon name="folder" size={14} />
                <span className="cut">
                  {group.name}（{group.sessions.length}）
                </span>
                <RowButton icon="pencil" label="重命名" onClick={() => onRename(group)} />
              </span>
            </div>,
            ...(isFolded ? [] : sortPresetSessions(group)).map((preset) => (
              <div
                key={preset.id}
                role="treeitem"
                tabIndex={0}
                aria-level={2}
                aria-selected={selectedId === preset.id}
                className="sessions__row"
                title="双击打开"
                onFocus={() => onSelect('session', preset.id)}
                onClick={() => onSelect('session', preset.id)}
                onDoubleClick={() => onOpen(preset)}
                onKeyDown={(event) => onKeyDown(event, () => onOpen(preset))}
              >
                <span>
                  <i style={{ background: preset.color || undefined }} />
                  <PresetTypeIcon type={preset.type} size={14} />
                  <span className="cut">{preset.name}</span>
                </span>
                <span className="cut mono" title={presetSubtitle(preset)}>
                  {presetSubtitle(preset)}
                </span>
                <span>
                  <span className="cut mono" title={preset.cwd || undefined}>
                    {(preset.type !== 'ssh' && preset.cwd) || '—'}
                  </span>
                  <RowButton icon="pencil" label="编辑" onClick={() => onEdit(preset)} />
                </span>
              </div>
            )),
          ]
        })}
        {groups.length > 0 && groups.every(({ sessions }) => sessions.length === 0) ? (
          <p className="sessions__none">还没有会话，点上方「新建会话」添加</p>
        ) : null}
      </div>
    </>
  )
}

interface RowButtonProps {
  readonly icon: 'chevron-right' | 'chevron-down' | 'pencil'
  readonly label: string
  readonly onClick: () => void
}

/** Leaves the row itself alone. */
function RowButton({ icon, label, onClick }: RowButtonProps) {
  return (
    <IconButton
      size="s"
      icon={icon}
      iconSize={12}
      label={label}
      tabIndex={-1}
      onFocus={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation()
        onClick()
      }}
      onDoubleClick={(event) => event.stopPropagation()}
    />
  )
}
