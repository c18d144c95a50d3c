import { useWindowTheme } from '../app/use-window-theme.ts'
import { Empty } from '../widgets/feedback.tsx'

export function TaskDetailWindowApp() {
  useWindowTheme()
  return (
    <div className="win">
      <Empty title="任务详情" />
    </div>
  )
}
