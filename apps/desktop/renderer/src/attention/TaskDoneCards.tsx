import type { TaskDoneNotice } from '@kelvaron/shared'
import { useEffect, useLayoutEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { DONE_CARD_MS, titleWithoutMark, withNotice } from './cards.ts'

/** What is finished; each card goes by itself. */
export function TaskDoneCards({ onCards }: { readonly onCards: (ids: string) => void }) {
  const [cards, setCards] = useState<readonly TaskDoneNotice[]>([])
  useBridgeEvent('onTaskDoneShow', (notice) => setCards((now) => withNotice(now, notice)))
  const ids = cards.map((card) => card.id).join(' ')
  useLayoutEffect(() => onCards(ids), [ids, onCards])
  return cards.map((card) => (
    <DoneCard key={card.id} card={card} onDone={() => setCards((now) => now.filter(({ id }) => id !== card.id))} />
  ))
}

function DoneCard({ card, onDone }: { readonly card: TaskDoneNotice; readonly onDone: () => void }) {
  const failed = card.kind === 'failed'
  const icon = failed ? 'x-circle' : card.kind === 'asking' ? 'alert' : 'check-circle'
  // biome-ignore lint/correctness/useExhaustiveDependencies: the time counts from the card's arrival
  useEffect(() => {
    const timer = setTimeout(onDone, DONE_CARD_MS)
    return () => clearTimeout(timer)
  }, [])
  return (
    <article className={classNames('popup', 'popup--done', failed && 'popup--failed')}>
      <header className="popup__head">
        <Icon name={icon} />
        <h2>
          <b>{titleWithoutMark(card.title)}</b>
        </h2>
        <IconButton icon="close" iconSize={14} size="s" label="关闭" onClick={onDone} />
      </header>
      {card.body ? <p>{card.body}</p> : null}
      <button
        type="button"
        className="popup__open"
        aria-label="查看"
        onClick={() => {
          void callBridge('taskDoneClicked', card.nav, card.sessionId)
          onDone()
        }}
      />
    </article>
  )
}
