import type { ValueOf } from '@kelvaron/shared'
import { ContentWindow, type ContentWindowDeps } from '../host/content-window.ts'
import { centredIn } from '../host/display-geometry.ts'
import type { Host, HostWindow } from '../host/host.ts'

export class TaskDetailWindow {
  readonly #host: Host
  readonly #content: ContentWindow<'onTaskDetailData'>

  constructor(deps: ContentWindowDeps) {
    this.#host = deps.host
    this.#content = new ContentWindow(deps, {
      route: '/task-detail-window',
      event: 'onTaskDetailData',
      tag: '[TaskDetail]',
      repeats: [300, 1000, 2500],
      options: { title: '任务详情', minWidth: 560, minHeight: 420 },
    })
  }

  /** A new one comes on the display where the task was clicked; desktops would take the primary one. */
  openTaskDetailWindow(payload: ValueOf<'onTaskDetailData'>, source: HostWindow): void {
    const { workArea } = this.#host.displays.matching(source.bounds())
    this.#content.show(payload, centredIn(workArea, { width: 780, height: 720 }))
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
