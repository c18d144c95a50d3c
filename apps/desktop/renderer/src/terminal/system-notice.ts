import { showToast } from '../widgets/toasts.ts'

/** The user may be looking elsewhere by the time something fails. */
export function notify(title: string, body = ''): void {
  try {
    if (Notification.permission === 'granted') {
      new Notification(title, { body })
      return
    }
  } catch {
    // this desktop shows none
  }
  showToast(body ? `${title}：${body}` : title, 'bad')
}
