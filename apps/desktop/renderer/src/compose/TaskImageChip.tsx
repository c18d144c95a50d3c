import './compose.css'
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { callBridge } from '../base/bridge.ts'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { FILE_KIND_ICONS, fileKindOf, splitStoredName } from './file-kinds.ts'
import { type Point, pictureChipOf, placePreview } from './image-hover.ts'

interface TaskImageChipProps {
  readonly name: string
  readonly fileUrl: string
  /** In a line of text, not in a row of chips. */
  readonly inline?: boolean
}

/** An attachment, shown by the icon of its kind and its name. */
export function TaskImageChip({ name, fileUrl, inline }: TaskImageChipProps) {
  const kind = fileKindOf(name)
  const isPicture = kind === 'image'
  return (
    <span
      className={classNames('token', `token--${kind}`, inline && 'token--inline')}
      contentEditable={false}
      title={isPicture ? '悬浮放大预览' : name}
      data-img-url={isPicture ? fileUrl : undefined}
      data-img-name={isPicture ? name : undefined}
    >
      <Icon name={FILE_KIND_ICONS[kind]} size={12} />
      <StoredName name={name} />
    </span>
  )
}

/** A file's own name; what the store put before it stands there unseen. */
export function StoredName({ name }: { readonly name: string }) {
  const [stamp, ownName] = splitStoredName(name)
  return (
    <span className="cut">
      {stamp ? <span hidden>{stamp}</span> : null}
      {ownName}
    </span>
  )
}

/** Long enough that a pointer on its way elsewhere opens nothing. */
const HOVER_MS = 250

const openPreviews = new Set<() => void>()

/** Takes the preview away, also one that is about to open. */
export function hideImagePreview(): void {
  for (const hide of openPreviews) hide()
}

/**
 * Opens the picture in a window of its own when the click hit a picture chip, and then keeps the click from whatever
 * lies around the chip. For `onClickCapture` of a container.
 */
export function openClickedPicture(event: Pick<MouseEvent, 'target' | 'preventDefault' | 'stopPropagation'>): void {
  const chip = pictureChipOf(event.target)
  if (!chip) return
  event.preventDefault()
  event.stopPropagation()
  hideImagePreview()
  void callBridge('openImagePreview', { url: chip.dataset.imgUrl ?? '', name: chip.dataset.imgName ?? '' })
}

interface Preview {
  readonly url: string
  readonly name: string
  readonly pointer: Point
}

/** Shows the picture of the chip under the pointer, for all picture chips inside the container. */
export function ImageHoverPreview({ containerRef }: { readonly containerRef: RefObject<HTMLElement | null> }) {
  const [preview, setPreview] = useState<Preview>()
  const box = useRef<HTMLDivElement>(null)

  useEffect(() => {
    const container = containerRef.current
    if (!container) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let chip: HTMLElement | null = null
    let pointer = { x: 0, y: 0 }

    const hide = () => {
      clearTimeout(timer)
      chip = null
      setPreview(undefined)
    }
    const onOver = ({ target }: MouseEvent) => {
      const next = pictureChipOf(target)
      if (next === chip) return
      hide()
      chip = next
      if (!next) return
      const { imgUrl: url = '', imgName: name = '' } = next.dataset
      timer = setTimeout(() => setPreview({ url, name, pointer }), HOVER_MS)
    }
    const onMove = ({ clientX: x, clientY: y }: MouseEvent) => {
      pointer = { x, y }
      setPreview((shown) => shown && { ...shown, pointer })
    }
    openPreviews.add(hide)
    container.addEventListener('mouseover', onOver)
    container.addEventListener('mousemove', onMove)
    container.addEventListener('mouseleave', hide)
    return () => {
      clearTimeout(timer)
      openPreviews.delete(hide)
      container.removeEventListener('mouseover', onOver)
      container.removeEventListener('mousemove', onMove)
      container.removeEventListener('mouseleave', hide)
    }
  }, [containerRef])

  const place = () => {
    if (!box.current || !preview) return
    const { offsetWidth: width, offsetHeight: height } = box.current
    const { left, top } = placePreview(preview.pointer, { width, height }, { width: innerWidth, height: innerHeight })
    Object.assign(box.current.style, { left: `${left}px`, top: `${top}px` })
  }
  useLayoutEffect(place)

  if (!preview) return null
  return createPortal(
    <div ref={box} className="image-hover">
      <img src={preview.url} alt="" onLoad={place} />
      <StoredName name={preview.name} />
    </div>,
    document.body,
  )
}
