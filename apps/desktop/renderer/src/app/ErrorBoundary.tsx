import { Component, type ErrorInfo, type ReactNode } from 'react'
import { callBridge } from '../base/bridge.ts'

interface Props {
  readonly children: ReactNode
}

interface State {
  readonly error: unknown
  readonly failed: boolean
}

/** What the main process writes to its log. */
function crashReport(error: unknown, componentStack: string | null | undefined): string {
  const stack = (error instanceof Error && error.stack) || String(error)
  return `${stack}\n--- componentStack ---${componentStack ?? ''}`
}

/** Replaces a screen that could not be drawn by a way back. Colours are fixed: the theme may be what failed. */
export class ErrorBoundary extends Component<Props, State> {
  override state: State = { error: null, failed: false }

  static getDerivedStateFromError(error: unknown): State {
    return { error, failed: true }
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    console.error('[ErrorBoundary] render crash:', error, info.componentStack)
    void callBridge('reportRendererError', crashReport(error, info.componentStack))
  }

  override render(): ReactNode {
    const { error, failed } = this.state
    if (!failed) return this.props.children
    const text = error instanceof Error ? error.stack || error.message : String(error)
    return (
      <main className="crash" role="alert">
        <h1>😵 界面渲染出错了</h1>
        <p>这次崩溃没有影响到数据。点下方按钮重载界面即可恢复；错误堆栈已写入主进程日志，请反馈给开发者。</p>
        <pre>{text}</pre>
        <button type="button" onClick={() => location.reload()}>
          重新加载
        </button>
      </main>
    )
  }
}
