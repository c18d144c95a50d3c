import { dropToast, showToast } from '../widgets/toasts.ts'

let shownId = 0

/** Says why a terminal didn't open, in place of what was said of the one before. */
export function showProblem(title: string, reason = ''): void {
  dropProblem()
  shownId = showToast(reason ? `${title}：${reason}` : title, 'bad')
}

/** Once a terminal has opened, what was said of the one before it is old. */
export function dropProblem(): void {
  dropToast(shownId)
}
