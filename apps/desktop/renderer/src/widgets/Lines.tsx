const LINES = Array.from({ length: 15 }, (_, index) => {
  const y = 30 + index * 28
  const swing = 44 - index * 1.8
  const shift = index * 23
  const first = `${190 + shift} ${y - swing} ${330 + shift} ${y - swing * 0.8} ${560 + shift * 0.6} ${y + swing * 0.3}`
  return `M-20 ${y}C${first}S${960 - shift * 0.5} ${y + swing} 1280 ${y - swing * 0.6}`
})

/** The still water of the wallpapers, in lines: only where nothing else is on the page. */
export function Lines() {
  return (
    <svg className="lines" viewBox="0 0 1260 450" preserveAspectRatio="none" aria-hidden="true">
      {LINES.map((path) => (
        <path key={path} d={path} vectorEffect="non-scaling-stroke" />
      ))}
    </svg>
  )
}
