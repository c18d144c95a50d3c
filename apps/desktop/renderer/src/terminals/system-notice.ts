import { dropToast, showToast } from '../widgets/toasts.ts'

let shownId = 0

/** What was told no longer holds. */
export function dropNotice(): void {
  dropToast(shownId)
}

/** Says it in the window and on the desktop: the user may look elsewhere by now, and a desktop may keep quiet. */
export function notify(title: string, body = ''): void {
  dropNotice()
  shownId = showToast(body ? `${title}：${body}` : title, 'bad')
  try {
    if (Notification.permission === 'granted') new Notification(title, { body })
  } catch {
    // this desktop shows none
  }
}
