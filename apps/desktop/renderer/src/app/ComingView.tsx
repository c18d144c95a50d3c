/** Stands where a view is still being built. */
export function ComingView() {
  return (
    <div className="sheet">
      <div className="empty coming">这个页面还在准备中</div>
    </div>
  )
}
