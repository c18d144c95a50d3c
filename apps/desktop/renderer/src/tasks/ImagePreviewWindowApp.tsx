import './task-windows.css'
import type { ImagePreview } from '@kelvaron/shared'
import { type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { useWindowRecord } from '../base/use-window-record.ts'
import { useWindowTheme } from '../base/use-window-theme.ts'
import type { Point } from '../compose/image-hover.ts'
import { StoredName } from '../compose/TaskImageChip.tsx'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Spinner } from '../widgets/Feedback.tsx'
import type { Size } from '../widgets/placement.ts'
import { WindowHead } from '../widgets/WindowHead.tsx'
import { clampPreviewZoom, FITTED, fitScale, type PictureView, wheelFactor, zoomAt } from './picture-view.ts'

const STEP = 1.25

/** The window that shows one attached picture large. */
export function ImagePreviewWindowApp() {
  useWindowTheme()
  const [maximized, setMaximized] = useState(false)
  useBridgeEvent('onWindowMaximized', setMaximized)
  const picture = useWindowRecord('onImagePreviewData', 'imagePreviewWindowReady', ({ url }) => Boolean(url))

  async function maximize() {
    const answer = await callBridge('windowSelfControl', 'maximize')
    if (typeof answer?.isMaximized === 'boolean') setMaximized(answer.isMaximized)
  }

  // Another picture starts with a fresh view; the same one sent again keeps it.
  return <Preview key={picture?.url} picture={picture} maximized={maximized} onMaximize={() => void maximize()} />
}

interface PreviewProps {
  readonly picture: ImagePreview | undefined
  readonly maximized: boolean
  readonly onMaximize: () => void
}

function Preview({ picture, maximized, onMaximize }: PreviewProps) {
  const stage = useRef<HTMLDivElement>(null)
  const stageSize = useSizeOf(stage)
  const [size, setSize] = useState<Size>()
  const [failed, setFailed] = useState(false)
  const [view, setView] = useState<PictureView>(FITTED)
  const grip = useRef<{ pointer: Point; offset: Point }>(undefined)
  const [dragging, setDragging] = useState(false)

  const scale = view.zoom ?? fitScale(stageSize, size)
  const zoomBy = (factor: number) => setView({ ...view, zoom: clampPreviewZoom(scale * factor) })
  const toggleOriginal = () => setView(view.zoom === null ? { ...FITTED, zoom: 1 } : FITTED)

  useListener(window, 'keydown', (event) => {
    const { key } = event as KeyboardEvent
    if (!picture || !['+', '=', '-', '0'].includes(key)) return
    event.preventDefault()
    if (key === '0') setView({ ...view, zoom: null })
    else zoomBy(key === '-' ? 1 / STEP : STEP)
  })
  useListener(stage, 'wheel', (event) => {
    event.preventDefault()
    if (!picture || !stage.current) return
    const wheel = event as WheelEvent
    const { clientX, clientY } = wheel
    const { left, top, width, height } = stage.current.getBoundingClientRect()
    const pointer = { x: clientX - left - width / 2, y: clientY - top - height / 2 }
    setView((now) => {
      const from = now.zoom ?? fitScale(stageSize, size)
      return zoomAt(now, from, wheelFactor(wheel), pointer)
    })
  })

  function startPan(event: PointerEvent<HTMLDivElement>) {
    if (event.button !== 0 || !picture) return
    event.currentTarget.setPointerCapture(event.pointerId)
    grip.current = { pointer: { x: event.clientX, y: event.clientY }, offset: view.offset }
    setDragging(true)
  }
  function pan({ clientX, clientY }: PointerEvent) {
    if (!grip.current) return
    const { pointer, offset } = grip.current
    setView((now) => ({ ...now, offset: { x: offset.x + clientX - pointer.x, y: offset.y + clientY - pointer.y } }))
  }
  function endPan() {
    grip.current = undefined
    setDragging(false)
  }

  return (
    <div className="win preview">
      <div className="wall" />
      <WindowHead
        title="图片预览"
        news={
          <>
            <span className="cut" title={picture?.name}>
              <StoredName name={picture?.name ?? ''} />
            </span>
            {size ? (
              <span className="preview__size num">
                {size.width} × {size.height}
              </span>
            ) : null}
          </>
        }
      >
        <IconButton icon="minimize" label="缩小（-）" disabled={!picture} onClick={() => zoomBy(1 / STEP)} />
        <output className="preview__scale num" title="缩放比例">
          {Math.round(scale * 100)}%
        </output>
        <IconButton icon="plus" label="放大（+）" disabled={!picture} onClick={() => zoomBy(STEP)} />
        <Button
          look="quiet"
          title="适应窗口（0）"
          disabled={!picture}
          on={view.zoom === null}
          aria-pressed={view.zoom === null}
          onClick={() => setView(FITTED)}
        >
          适应
        </Button>
        <Button
          look="quiet"
          title="原始大小 1:1（双击图片切换）"
          disabled={!picture}
          on={view.zoom === 1}
          aria-pressed={view.zoom === 1}
          onClick={toggleOriginal}
        >
          1:1
        </Button>
        <span className="sep" />
        <IconButton
          icon={maximized ? 'restore' : 'maximize'}
          label={maximized ? '还原窗口' : '最大化窗口'}
          onClick={onMaximize}
        />
      </WindowHead>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the buttons above do the same from the keyboard */}
      <div
        ref={stage}
        className={classNames('preview__stage', dragging && 'is-drag')}
        onPointerDown={startPan}
        onPointerMove={pan}
        onPointerUp={endPan}
        onPointerCancel={endPan}
        onDoubleClick={picture ? toggleOriginal : undefined}
      >
        {picture ? (
          <img
            src={picture.url}
            alt={picture.name ?? ''}
            draggable={false}
            hidden={!size}
            style={
              size && {
                width: Math.round(size.width * scale),
                height: Math.round(size.height * scale),
                translate: `${view.offset.x}px ${view.offset.y}px`,
              }
            }
            onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
              if (width > 0) setSize({ width, height })
            }}
            onError={() => {
              setSize(undefined)
              setFailed(true)
            }}
          />
        ) : null}
        {failed ? <p role="alert">图片加载失败或不支持预览</p> : null}
        {size || failed ? null : <Spinner label={picture ? '正在加载图片…' : '正在打开图片…'} />}
      </div>
      <footer className="preview__foot">滚轮缩放 · 拖动平移 · 双击切换 1:1 / 适应窗口 · Esc 关闭</footer>
    </div>
  )
}

function useSizeOf(element: { readonly current: HTMLElement | null }): Size {
  const [size, setSize] = useState<Size>({ width: 0, height: 0 })
  useLayoutEffect(() => {
    if (!element.current) return
    const observer = new ResizeObserver(([entry]) => {
      if (entry) setSize({ width: entry.contentRect.width, height: entry.contentRect.height })
    })
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [element])
  return size
}

/** React listens for the wheel in a way that cannot keep the page from zooming itself. */
function useListener(
  target: EventTarget | { readonly current: EventTarget | null },
  name: string,
  listener: (event: Event) => void,
): void {
  const listen = useStableCallback(listener)
  useEffect(() => {
    const element = target instanceof EventTarget ? target : target.current
    element?.addEventListener(name, listen, { passive: false })
    return () => element?.removeEventListener(name, listen)
  }, [target, name, listen])
}
