import type { ValueOf } from '@kelvaron/shared'
import { ContentWindow, type ContentWindowDeps } from '../host/content-window.ts'
import type { HostWindow } from '../host/host.ts'

export class TaskDetailWindow {
  readonly #content: ContentWindow<'onTaskDetailData'>

  constructor(deps: ContentWindowDeps) {
    this.#content = new ContentWindow(deps, {
      route: '/task-detail-window',
      event: 'onTaskDetailData',
      tag: '[TaskDetail]',
      repeats: [300, 1000, 2500],
      options: { title: '任务详情', minWidth: 560, minHeight: 420 },
    })
  }

  openTaskDetailWindow(payload: ValueOf<'onTaskDetailData'>): void {
    this.#content.show(payload, { width: 780, height: 720 })
  }

  get window(): HostWindow | undefined {
    return this.#content.window
  }

  close(): void {
    this.#content.close()
  }

  pageReady(): void {
    this.#content.push()
  }
}
