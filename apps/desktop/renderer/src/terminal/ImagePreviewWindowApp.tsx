import { useWindowTheme } from '../app/use-window-theme.ts'
import { Empty } from '../widgets/feedback.tsx'

export function ImagePreviewWindowApp() {
  useWindowTheme()
  return (
    <div className="win">
      <Empty title="图片预览" />
    </div>
  )
}
