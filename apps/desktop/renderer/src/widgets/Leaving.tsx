import { type ReactNode, useEffect, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button } from './Button.tsx'
import { Dialog } from './Dialog.tsx'
import { Icon } from './Icon.tsx'

interface LeavingOptions {
  /** Asked when the user wants to go. */
  readonly hasUnsavedWork: () => boolean
  /** The work is kept by itself, also at a quit. */
  readonly isKept?: boolean
  /** What happens to the work when the user goes without saving, where it isn't lost. */
  readonly note?: string
  /** What a save still needs. */
  readonly missing?: readonly string[]
  readonly saveTitle?: string
  readonly dropTitle?: string
  /** Missing where saving does more than that, as publishing to everybody. */
  readonly onSave?: () => void
  readonly onLeave: () => void
}

/** Whether a form's fields say something else than at first. */
export function isEdited<Form>(form: Form, initial: Form): boolean {
  return JSON.stringify(form) !== JSON.stringify(initial)
}

let openForms = 0

/** Something was written in this page that goes with it. */
export function hasUnsavedForm(): boolean {
  return openForms > 0
}

/** A quit asks first, until the returned function is called. */
function holdQuit(): () => void {
  const count = (change: number) => {
    openForms += change
    void callBridge('hasOpenForm', openForms > 0)
  }
  count(1)
  return () => count(-1)
}

/**
 * The way out of a form. `leave` belongs to everything that leads away from it, and asks first when work would be lost;
 * `question` is drawn at the end of the form.
 */
export function useLeaving(options: LeavingOptions): { readonly leave: () => void; readonly question: ReactNode } {
  const {
    hasUnsavedWork,
    isKept = false,
    note = '不保存就离开，刚才填写的内容会丢失。',
    missing = [],
    saveTitle,
    dropTitle,
    onSave,
    onLeave,
  } = options
  const [isAsking, setIsAsking] = useState(false)
  const wouldBeLost = !isKept && hasUnsavedWork()
  useEffect(() => (wouldBeLost ? holdQuit() : undefined), [wouldBeLost])
  const stay = () => setIsAsking(false)
  const canSave = onSave !== undefined && missing.length === 0
  const question = isAsking ? (
    <Dialog
      title="有未保存的修改"
      onClose={stay}
      footer={
        <>
          <Button size="l" data-first-focus={canSave ? undefined : ''} onClick={stay}>
            取消
          </Button>
          <Button
            size="l"
            title={dropTitle}
            onClick={() => {
              stay()
              onLeave()
            }}
          >
            放弃保存
          </Button>
          {onSave ? (
            <Button
              size="l"
              look="primary"
              title={saveTitle}
              disabled={!canSave}
              onClick={() => {
                stay()
                onSave()
              }}
            >
              保存并返回
            </Button>
          ) : null}
        </>
      }
    >
      <p>{note}</p>
      {missing.length > 0 ? (
        <p className="warn">
          <Icon name="alert" size={14} />
          <span>保存前还需补全：{missing.join('、')}</span>
        </p>
      ) : null}
    </Dialog>
  ) : null
  return { leave: () => (hasUnsavedWork() ? setIsAsking(true) : onLeave()), question }
}
