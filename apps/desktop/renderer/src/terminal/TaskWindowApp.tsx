import { useWindowTheme } from '../app/use-window-theme.ts'
import { Empty } from '../widgets/feedback.tsx'

export function TaskWindowApp() {
  useWindowTheme()
  return (
    <div className="win">
      <Empty title="正在打开编程任务…" />
    </div>
  )
}
