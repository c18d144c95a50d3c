import { agentLabel, approvingKey, type CliPermRequest } from '@kelvaron/shared'
import { useLayoutEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { withoutPrompt, withoutTerminal, withRequest } from './cards.ts'

interface CardListProps {
  /** Which cards there are, whenever that changes. */
  readonly onCards: (ids: string) => void
}

/** The prompts that wait for the user, one card for each terminal. */
export function CliPermissionPrompt({ onCards }: CardListProps) {
  const [cards, setCards] = useState<readonly CliPermRequest[]>([])
  useBridgeEvent('onCliPermRequest', (request) => setCards((now) => withRequest(now, request)))
  useBridgeEvent('onCliPermExpire', ({ sessionId }) => setCards((now) => withoutTerminal(now, sessionId)))
  const ids = cards.map((card) => card.promptId).join(' ')
  useLayoutEffect(() => onCards(ids), [ids, onCards])
  return cards.map((card) => (
    <PermissionCard
      key={card.promptId}
      card={card}
      onDone={() => setCards((now) => withoutPrompt(now, card.promptId))}
    />
  ))
}

function PermissionCard({ card, onDone }: { readonly card: CliPermRequest; readonly onDone: () => void }) {
  const { sessionId, promptId, cliKind, promptText, options, terminalLabel } = card
  const decide = (key: string) => {
    void callBridge('cliPermDecide', sessionId, key, promptId)
    onDone()
  }
  return (
    <article className="popup">
      <header className="popup__head">
        <Icon name="shield-check" />
        <h2>
          {terminalLabel ? (
            <>
              <b>{terminalLabel}</b> ·{' '}
            </>
          ) : null}
          {agentLabel(cliKind)} 请求权限确认
        </h2>
        <IconButton
          icon="close"
          iconSize={14}
          size="s"
          label="忽略（终端里自行处理）"
          onClick={() => {
            void callBridge('cliPermDismiss', sessionId, promptId)
            onDone()
          }}
        />
      </header>
      {promptText ? <pre className="popup__say">{promptText}</pre> : null}
      <footer className="popup__foot">
        <Button
          look="quiet"
          icon="shield-check"
          title="这个终端以后自动确认，不再询问"
          onClick={() => {
            void callBridge('shellPermMode', sessionId, 'auto')
            decide(approvingKey(card))
          }}
        >
          自动确认
        </Button>
        {options.map(({ label, key }, index) => (
          <Button key={`${label} ${key}`} look={index === 0 ? 'primary' : 'default'} onClick={() => decide(key)}>
            {label}
          </Button>
        ))}
      </footer>
    </article>
  )
}
