import { showToast } from '../widgets/toasts.ts'

/** Says it in the window and on the desktop: the user may look elsewhere by now, and a desktop may keep quiet. */
export function notify(title: string, body = ''): void {
  showToast(body ? `${title}：${body}` : title, 'bad')
  try {
    if (Notification.permission === 'granted') new Notification(title, { body })
  } catch {
    // this desktop shows none
  }
}
