import type { ProviderListAnswer, ProviderPublicView } from '@kelvaron/shared'
import { type DragEvent, useRef, useState } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { ConfirmDialog } from '../widgets/Dialog.tsx'
import { type CardAction, ProviderCard } from './ProviderCard.tsx'
import { isLive, isOverridden } from './provider-rules.ts'
import type { Providers } from './use-providers.ts'

interface ProviderListProps {
  readonly providers: Providers
  readonly answer: ProviderListAnswer
  readonly entries: readonly ProviderPublicView[]
  readonly onEdit: (entry: ProviderPublicView) => void
}

/** The entries of one agent, in the user's own order. */
export function ProviderList({ providers, answer, entries, onEdit }: ProviderListProps) {
  const { state, actions } = providers
  const [deleting, setDeleting] = useState<ProviderPublicView>()
  const [draggedId, setDraggedId] = useState('')
  const isMoved = useRef(false)
  const list = useRef<HTMLUListElement>(null)

  const act = useStableCallback((action: CardAction, entry: ProviderPublicView) => {
    if (action === 'activate') void actions.activate(entry)
    else if (action === 'balance') void actions.askBalance(entry)
    else if (action === 'duplicate') void actions.duplicate(entry)
    else if (action === 'test') void actions.test(entry)
    else if (action === 'edit') onEdit(entry)
    else setDeleting(entry)
  })

  const startDrag = useStableCallback((id: string, event: DragEvent<HTMLElement>) => {
    const card = event.currentTarget.closest('li')
    event.dataTransfer.effectAllowed = 'move'
    event.dataTransfer.setData('text/plain', '')
    if (card) event.dataTransfer.setDragImage(card, 12, card.offsetHeight / 2)
    isMoved.current = false
    setDraggedId(id)
  })
  const dragOnto = useStableCallback((id: string) => {
    if (draggedId && actions.move(draggedId, id)) isMoved.current = true
  })
  const endDrag = () => {
    setDraggedId('')
    if (isMoved.current) void actions.saveOrder()
    isMoved.current = false
  }
  const step = useStableCallback((id: string, by: -1 | 1) => {
    const neighbour = entries[entries.findIndex((entry) => entry.id === id) + by]
    if (neighbour && actions.move(id, neighbour.id)) void actions.saveOrder()
  })

  /** Whoever works with the keyboard goes on at the next card. */
  async function remove(entry: ProviderPublicView) {
    const at = entries.indexOf(entry)
    await actions.remove(entry)
    requestAnimationFrame(() => {
      const grips = [...(list.current?.querySelectorAll<HTMLElement>('.provider__grip') ?? [])]
      if (document.activeElement === document.body) (grips[at] ?? grips.at(-1))?.focus()
    })
  }

  const isRestored = deleting !== undefined && answer.state[deleting.cli].activeId === deleting.id
  return (
    <>
      <ul
        ref={list}
        onDragOver={(event) => {
          if (draggedId) event.preventDefault()
        }}
        onDrop={(event) => event.preventDefault()}
        onDragEnd={endDrag}
      >
        {entries.map((entry) => (
          <ProviderCard
            key={entry.id}
            entry={entry}
            isLive={isLive(answer, entry)}
            isOverridden={isOverridden(answer, entry)}
            fault={state.faults.get(entry.id)}
            balance={state.balances.get(entry.id)}
            busy={state.busy}
            isActivating={state.activatingId === entry.id}
            testing={state.testingId === undefined ? undefined : state.testingId === entry.id ? 'this' : 'other'}
            isDragged={draggedId === entry.id}
            onAction={act}
            onDragStart={startDrag}
            onDragEnter={dragOnto}
            onStep={step}
          />
        ))}
      </ul>
      {deleting ? (
        <ConfirmDialog
          title="删除确认"
          confirm="删除"
          danger
          onConfirm={() => {
            setDeleting(undefined)
            void remove(deleting)
          }}
          onClose={() => setDeleting(undefined)}
        >
          <p>删除供应商「{deleting.name}」？</p>
          {isRestored ? <p>该供应商正在生效，会先恢复官方配置再删除。</p> : null}
        </ConfirmDialog>
      ) : null}
    </>
  )
}
