import { cutText, type TaskDoneNotice, type UserNotice } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'

const log = logOf('TaskDone')

const BODY_LENGTH = 200

interface UserNoticesDeps {
  readonly popup: { sendTaskDoneToPopup(card: TaskDoneNotice): void }
  /** The desktop's own notice. */
  readonly notify: (notice: { title: string; body: string; onClick: () => void }) => void
  /** Brings the main window forward on a view, and on a terminal in it. */
  readonly showView: (nav?: string, sessionId?: string) => void
}

/** The one way to tell the user something: a card above all windows, and the desktop's own notice where that is better. */
export class UserNotices {
  readonly #deps: UserNoticesDeps
  #count = 0

  constructor(deps: UserNoticesDeps) {
    this.#deps = deps
  }

  readonly tell = (notice: UserNotice): void => {
    const { title, nav, sessionId, kind, stays = false } = notice
    const body = cutText(notice.body, BODY_LENGTH)
    log.info(`通知: ${title} | ${body}`)
    const isCardShown = this.#showCard({ title, body, nav, sessionId, kind })
    if (isCardShown && !stays) return
    try {
      this.#deps.notify({ title, body, onClick: () => this.#deps.showView(nav, sessionId) })
    } catch (error) {
      log.warn('系统通知失败:', error)
    }
  }

  #showCard(card: Omit<TaskDoneNotice, 'id'>): boolean {
    try {
      this.#deps.popup.sendTaskDoneToPopup({ id: `td-${Date.now()}-${++this.#count}`, ...card })
      return true
    } catch (error) {
      log.warn('弹窗通知失败:', error)
      return false
    }
  }
}
