import { randomTail } from '@kelvaron/shared'
import { type CSSProperties, useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { callBridge } from '../base/bridge.ts'
import { setSetting } from '../base/settings.ts'
import { type BackgroundImageEntry, DEFAULT_WALLPAPERS, downscaleImage, flushBgFrost } from '../base/theme-manager.ts'
import type { Appearance } from '../base/use-appearance.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Empty } from '../widgets/Feedback.tsx'
import { focusableIn } from '../widgets/layers.ts'
import { showToast } from '../widgets/toasts.ts'
import { WallpaperList, withMissing } from './wallpaper-list.ts'

/** Pages from an address that the browser does not trust have no random UUIDs. */
const newId = () => crypto.randomUUID?.() ?? `${Date.now()}-${randomTail(8)}`

const createList = () =>
  new WallpaperList({
    read: () => callBridge('getSetting', 'ui.bgImageList'),
    write: (text) => setSetting('ui.bgImageList', text),
    newId,
    defaults: DEFAULT_WALLPAPERS,
  })

async function convert(files: readonly File[]): Promise<BackgroundImageEntry[]> {
  const entries: BackgroundImageEntry[] = []
  for (const file of files) {
    try {
      entries.push({ id: newId(), dataUrl: await downscaleImage(file) })
    } catch (error) {
      console.error('bg image decode failed', error)
    }
  }
  return entries
}

/** The pictures to choose a background from, and how clearly it shows. */
export function Wallpapers({ appearance }: { readonly appearance: Appearance }) {
  const { bgImage, bgFrost, changeBgImage, changeBgFrost } = appearance
  const [store] = useState(createList)
  const [list, setList] = useState<readonly BackgroundImageEntry[] | null>(null)
  const [converting, setConverting] = useState(false)
  const picker = useRef<HTMLInputElement>(null)
  const cards = useRef<HTMLDivElement>(null)
  const current = useRef(bgImage)
  current.current = bgImage

  useEffect(() => void store.load(current.current).then(setList), [store])

  async function add(files: readonly File[]) {
    if (files.length === 0) return
    setConverting(true)
    const added = await convert(files)
    if (added[0]) {
      setList(await store.change((now) => [...now, ...added]))
      if (!current.current) changeBgImage(added[0].dataUrl)
    }
    const failed = files.length - added.length
    if (failed > 0) showToast(`${failed} 张图片打不开，没有添加（请用 JPG、PNG 或 WebP）`, 'warn')
    setConverting(false)
  }

  async function edit(change: (now: readonly BackgroundImageEntry[]) => readonly BackgroundImageEntry[], focusAt = 0) {
    const changed = await store.change(change)
    flushSync(() => setList(changed))
    // The button that was pressed is gone: the next picture, or what now stands in their place, takes the focus.
    const area = cards.current
    if (!area || document.activeElement !== document.body) return
    const next = area.querySelectorAll<HTMLElement>('.picture')[Math.min(focusAt, changed.length - 1)]
    const target = next ?? focusableIn(area)[0]
    target?.focus({ preventScroll: true })
  }

  function remove(entry: BackgroundImageEntry, index: number) {
    if (entry.dataUrl === bgImage) changeBgImage(null)
    void edit((now) => now.filter(({ id }) => id !== entry.id), index)
  }

  return (
    <>
      <header className="group__head group__head--sub">
        <h3>背景图片</h3>
        <span className="grow" />
        {bgImage ? (
          <label className="line" title="背景磨砂程度：往左拖更清晰（0 = 原图，字会难认些），100 = 默认磨砂">
            磨砂
            <input
              className="range range--frost"
              type="range"
              min={0}
              max={100}
              step={1}
              value={bgFrost}
              aria-label="背景磨砂程度"
              style={{ '--at': `${bgFrost}%` } as CSSProperties}
              onChange={(event) => changeBgFrost(event.target.valueAsNumber)}
              onPointerUp={flushBgFrost}
              onKeyUp={flushBgFrost}
              onBlur={flushBgFrost}
            />
            <span className="num range__value">{bgFrost}</span>
          </label>
        ) : null}
        <IconButton icon="plus" size="s" label="添加背景图" busy={converting} onClick={() => picker.current?.click()} />
        <input
          ref={picker}
          type="file"
          accept="image/*"
          multiple
          hidden
          onChange={(event) => {
            const files = [...(event.target.files ?? [])]
            event.target.value = ''
            void add(files)
          }}
        />
      </header>
      {list?.length === 0 ? (
        <div className="card" ref={cards}>
          <Empty icon="image" title="暂无背景图">
            <p>点击右上角 + 添加，或恢复默认壁纸。</p>
            <Button onClick={() => edit((now) => withMissing(DEFAULT_WALLPAPERS, now))}>恢复默认壁纸</Button>
          </Empty>
        </div>
      ) : (
        <div className="tiles" ref={cards}>
          {list?.map((entry, index) => (
            <div key={entry.id} className="picturebox">
              <button
                type="button"
                className="picture"
                aria-pressed={entry.dataUrl === bgImage}
                aria-label={`背景图片 ${index + 1}`}
                onClick={() => changeBgImage(entry.dataUrl === bgImage ? null : entry.dataUrl)}
              >
                <img src={entry.dataUrl} alt="" draggable={false} />
              </button>
              <IconButton
                icon="trash"
                size="s"
                label={`删除背景图片 ${index + 1}`}
                title="删除"
                onClick={() => remove(entry, index)}
              />
            </div>
          ))}
        </div>
      )}
    </>
  )
}
