import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { PageBridge, Rect } from '@kelvaron/shared'
import type { DriverWindow } from '../../main/host/chromium/driver-door.ts'
import type { DriverChannel } from './driver-channel.ts'
import { waitFor } from './wait-for.ts'

declare global {
  interface Window {
    /** In pages, so that tests can call it in `evaluate`. */
    readonly kelvaron: PageBridge
  }
}

interface Evaluation {
  readonly result: { readonly value?: unknown }
  readonly exceptionDetails?: { readonly text: string; readonly exception?: { readonly description?: string } }
}

interface Point {
  readonly x: number
  readonly y: number
}

const MODIFIERS: Readonly<Record<string, number>> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 }

/** Key code and, for keys that write something, the text. */
const KEYS: Readonly<Record<string, readonly [code: number, text?: string]>> = {
  Backspace: [8],
  Tab: [9],
  Enter: [13, '\r'],
  Escape: [27],
  Space: [32, ' '],
  PageUp: [33],
  PageDown: [34],
  End: [35],
  Home: [36],
  ArrowLeft: [37],
  ArrowUp: [38],
  ArrowRight: [39],
  ArrowDown: [40],
  Delete: [46],
  ContextMenu: [93],
}

/** The codes of signs belong to their keys; those of their letters are arrows and Insert. */
const SIGN_CODES: Readonly<Record<string, number>> = {
  ';': 186,
  '=': 187,
  ',': 188,
  '-': 189,
  '.': 190,
  '/': 191,
  '`': 192,
  '[': 219,
  '\\': 220,
  ']': 221,
  "'": 222,
}

/** A window of the running application, used the way a person would. */
export class AppWindow {
  readonly #channel: DriverChannel
  readonly #id: number

  constructor(channel: DriverChannel, id: number) {
    this.#channel = channel
    this.#id = id
  }

  /** Runs a function in the page. It sees only its arguments, which travel as JSON, as does its answer. */
  async evaluate<Args extends unknown[], Value>(
    run: (...args: Args) => Value | Promise<Value>,
    ...args: Args
  ): Promise<Value> {
    const values = args.map((arg) => JSON.stringify(arg) ?? 'undefined')
    const { result, exceptionDetails } = await this.devtools<Evaluation>('Runtime.evaluate', {
      expression: `(${run})(${values.join(', ')})`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value as Value
  }

  /** Waits until the function has an answer. */
  until<Args extends unknown[], Value>(run: (...args: Args) => Value | Promise<Value>, ...args: Args) {
    return waitFor(
      () => this.evaluate(run, ...args),
      () => `the page: ${run}`,
    )
  }

  /** The page starts anew, as after a crash of its own. */
  async reload(): Promise<void> {
    await this.evaluate(() => {
      document.documentElement.dataset.old = ''
      location.reload()
    })
    await waitFor(
      async () => {
        try {
          return await this.evaluate(() => document.body !== null && document.documentElement.dataset.old === undefined)
        } catch {
          return false // a page that is just being left refuses the question
        }
      },
      () => 'the reloaded page',
    )
  }

  /** All that can be read on the page. */
  text(): Promise<string> {
    // biome-ignore lint/performance/useDomNodeTextContent: hidden text is not what a person reads
    return this.evaluate(() => document.body.innerText)
  }

  /** A PNG; what is see-through in the window is see-through in the picture. */
  async screenshot(file: string): Promise<void> {
    const { data } = await this.devtools<{ data: string }>('Page.captureScreenshot', { format: 'png' })
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, Buffer.from(data, 'base64'))
  }

  /** Waits for the element: a selector, or the text that is written on it. */
  async click(target: string, { count = 1 }: { count?: number } = {}): Promise<void> {
    let pointer: Point | undefined
    const point = await waitFor(
      async () => {
        const found = await this.evaluate(findPoint, target)
        // what still moves would be elsewhere when it is pressed, and something else in its place
        if (!found || (found.x === pointer?.x && found.y === pointer.y)) return found
        pointer = found
        await this.#mouse('mouseMoved', found)
        return undefined
      },
      () => `something to click: ${target}`,
    )
    const events: Promise<void>[] = []
    for (let clickCount = 1; clickCount <= count; clickCount++) {
      for (const type of ['mousePressed', 'mouseReleased']) {
        const event = this.#mouse(type, { ...point, button: 'left', clickCount })
        // the presses of a double click follow each other quickly, however slow the page is
        if (count === 1) await event
        events.push(event)
      }
    }
    await Promise.all(events)
  }

  /** Presses at one point of the page, moves and lets go at another. */
  async drag(from: Point, to: Point, steps = 8): Promise<void> {
    await this.#mouse('mouseMoved', from)
    await this.#mouse('mousePressed', { ...from, button: 'left', clickCount: 1 })
    for (let step = 1; step <= steps; step++) {
      const at = (start: number, end: number) => start + ((end - start) * step) / steps
      await this.#mouse('mouseMoved', { x: at(from.x, to.x), y: at(from.y, to.y), button: 'left', buttons: 1 })
    }
    await this.#mouse('mouseReleased', { ...to, button: 'left', clickCount: 1 })
  }

  /** Writes into whatever has the focus. */
  async type(text: string): Promise<void> {
    await this.#input('insertText', { text })
  }

  /** `Enter`, `ArrowUp`, `a`, `Control+Shift+c`. */
  async press(keys: string): Promise<void> {
    const names = keys.split('+')
    const key = names.pop() ?? ''
    const modifiers = names.reduce((sum, name) => sum + (MODIFIERS[name] ?? 0), 0)
    const [code, text] = KEYS[key] ?? [SIGN_CODES[key] ?? key.toUpperCase().charCodeAt(0), key]
    const writes = text !== undefined && (modifiers & ~(MODIFIERS.Shift ?? 0)) === 0
    const event = {
      key: key === 'Space' ? ' ' : key,
      code: key.length === 1 ? `${/\d/.test(key) ? 'Digit' : 'Key'}${key.toUpperCase()}` : key,
      windowsVirtualKeyCode: code,
      modifiers,
    }
    await this.#input('dispatchKeyEvent', {
      ...event,
      ...(writes ? { type: 'keyDown', text } : { type: 'rawKeyDown' }),
    })
    await this.#input('dispatchKeyEvent', { ...event, type: 'keyUp' })
  }

  /** How the window stands on the desktop. */
  async state(): Promise<DriverWindow> {
    const windows = await this.#channel.ask<DriverWindow[]>({ ask: 'windows' })
    const window = windows.find(({ id }) => id === this.#id)
    if (!window) throw new Error('The window is closed')
    return window
  }

  async bounds(): Promise<Rect> {
    return (await this.state()).bounds
  }

  /** The user moves or resizes the window. */
  place(bounds: Partial<Rect>): Promise<void> {
    return this.#channel.ask({ ask: 'place', window: this.#id, bounds })
  }

  /** The desktop's own window buttons and keys. */
  pressButton(button: 'close' | 'minimize' | 'restore'): Promise<void> {
    return this.#channel.ask({ ask: 'press', window: this.#id, button })
  }

  devtools<Value>(method: string, params: object = {}): Promise<Value> {
    return this.#channel.ask<Value>({ ask: 'devtools', window: this.#id, method, params })
  }

  #mouse(type: string, event: object): Promise<void> {
    return this.#input('dispatchMouseEvent', { type, ...event })
  }

  /** The browser may answer before it passes on what the page says to the main process because of this. */
  async #input(method: string, event: object): Promise<void> {
    await this.devtools(`Input.${method}`, event)
    await this.evaluate(() => undefined).catch(() => undefined) // the page may have closed its window
  }
}

/** Runs in the page: the middle of the element that a click would hit, or nothing while there is none. */
function findPoint(target: string): Point | undefined {
  const isShown = (element: Element) => {
    const { width, height } = element.getBoundingClientRect()
    return width > 0 && height > 0 && getComputedStyle(element).visibility !== 'hidden'
  }
  const bySelector = (): Element[] => {
    try {
      return [...document.querySelectorAll(target)]
    } catch {
      return [] // it is a text
    }
  }
  const byText = (): Element[] => {
    const labelled = [...document.querySelectorAll('body *')].filter((element) =>
      [element.textContent, element.getAttribute('aria-label'), element.getAttribute('title')].some(
        (label) => label?.trim() === target,
      ),
    )
    // the innermost one carries the text, those around it only contain it
    return labelled.filter((element) => !labelled.some((other) => other !== element && element.contains(other)))
  }
  const element = [...bySelector(), ...byText()].find(isShown)
  // a person waits for a control that takes no press yet
  if (!element || element.closest('[inert], :disabled')) return undefined
  if (getComputedStyle(element).pointerEvents === 'none') return undefined
  element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  const { x, y, width, height } = element.getBoundingClientRect()
  const point = { x: x + width / 2, y: y + height / 2 }
  const hit = document.elementFromPoint(point.x, point.y)
  // something lies over it, such as a panel that is still sliding away
  return hit && (element.contains(hit) || hit.contains(element)) ? point : undefined
}
