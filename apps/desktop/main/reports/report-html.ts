import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { collapseSpace, cutText, dayKeyOf, isDayKey, messageOf, nameInPath, type Outcome } from '@kelvaron/shared'
import type { Host } from '../host/host.ts'
import { atomicWrite } from '../kit/atomic-write.ts'
import { faultText } from '../kit/fault-text.ts'
import { readText } from '../kit/folder-look.ts'
import { logOf } from '../kit/log.ts'
import { hydrateReportHtml, type PagePlace, sha1 } from './report-html-hydrate.ts'

const log = logOf('ReportHtml')

/** Windows takes no path above 260 characters. */
const FOLDER_NAME_LENGTH = 40
const COMMAND_LENGTH = 18

/**
 * The page comes from the cloud and holds what agents have said, and beside it lie the user's files: nothing in it may
 * run. In front of everything it holds for the whole page.
 */
const WITHOUT_SCRIPTS =
  '<!doctype html><meta http-equiv="Content-Security-Policy" ' +
  `content="script-src 'none'; object-src 'none'; frame-src 'none'; form-action 'none'">`

/** Says whose page it is. Earlier versions didn't. */
const OWNER_MARK = '<meta name="account" content="'

/** What a day report is about. */
export interface ReportFile {
  readonly date: string
  readonly project?: string
  readonly cli?: string
  readonly cwd?: string
}

export type OpenedPage =
  | { readonly ok: true; readonly filePath: string; readonly warning?: string }
  | { readonly ok: false; readonly error: string }

interface ReportPagesOptions {
  /** `reports` in the data folder. */
  readonly folder: string
  readonly host: Pick<Host, 'openPath' | 'openExternal'>
  readonly fileOfAttachment: PagePlace['fileOfAttachment']
  readonly getUserId: () => string
}

/** Day reports as pages on this computer. They open in the browser, and stay readable while the cloud is away. */
export class ReportPages {
  readonly #options: ReportPagesOptions

  constructor(options: ReportPagesOptions) {
    this.#options = options
  }

  async saveAndOpenReport(html: string, report: ReportFile, isOpened = true): Promise<OpenedPage> {
    const saved = await this.#save(html, report)
    const { filePath } = saved
    if (!filePath) return { ok: false, error: saved.error || '保存失败' }
    const opened = isOpened ? await this.#open(filePath) : { ok: true }
    if (opened.ok) return { ok: true, filePath }
    return { ok: true, filePath, warning: `日报已保存到本机，但浏览器打开失败：${opened.error || '未知原因'}` }
  }

  /** The copy that was saved last. Another user of this computer may have one of the same day and folder. */
  async openCachedReport(report: ReportFile): Promise<OpenedPage> {
    const filePath = this.#pathOf(report)
    const page = readText(filePath)
    const isOthers = page.includes(OWNER_MARK) && !page.includes(this.#owner())
    if (page === '' || isOthers) return { ok: false, error: '本机还没有保存过这份日报' }
    const opened = await this.#open(filePath)
    return opened.ok ? { ok: true, filePath } : { ok: false, error: opened.error ?? '' }
  }

  /** Not the id itself: the page may be sent on. */
  #owner(): string {
    return `${OWNER_MARK}${sha1(this.#options.getUserId())}">`
  }

  #pathOf(report: ReportFile): string {
    return join(this.#options.folder, `${reportFileName(report, Date.now())}.html`)
  }

  async #save(html: string, report: ReportFile): Promise<{ filePath?: string; error?: string }> {
    if (html.trim() === '') return { error: '日报 HTML 为空' }
    const { folder, fileOfAttachment } = this.#options
    try {
      const name = reportFileName(report, Date.now())
      const page = await hydrateReportHtml(html, { folder, name, fileOfAttachment })
      const filePath = join(folder, `${name}.html`)
      atomicWrite(filePath, `${WITHOUT_SCRIPTS}${this.#owner()}\n${page.html}`)
      log.info(`saved ${filePath} (images=${page.imagesInlined}, files=${page.filesCopied}, missing=${page.missing})`)
      return { filePath }
    } catch (error) {
      return { error: faultText(error) }
    }
  }

  /** Some systems have no program for web pages but know the user's browser. */
  async #open(filePath: string): Promise<Outcome> {
    const { host } = this.#options
    try {
      const problem = await host.openPath(filePath).catch(messageOf)
      if (problem) await host.openExternal(pathToFileURL(filePath).href)
      return { ok: true }
    } catch (error) {
      return { ok: false, error: messageOf(error) }
    }
  }
}

/**
 * The same for the same day, folder and agent, whatever the cloud calls the project: without the cloud there is nothing
 * else to find the page by.
 */
export function reportFileName({ date, project = '', cli = '', cwd = '' }: ReportFile, now: number): string {
  const day = isDayKey(date) ? date : dayKeyOf(now)
  const base = nameInPath(cwd) || project
  const command = cli && `-${cleanPart(cli, COMMAND_LENGTH)}`
  return `${day}-${cleanPart(base, FOLDER_NAME_LENGTH)}${command}-${sha1(`${cwd}|${cli}`).slice(0, 8)}`
}

/** As every system takes it in a file's name. */
function cleanPart(text: string, length: number): string {
  const cleaned = collapseSpace(text.replace(/[<>:"/\\|?*\u0000-\u001F]/g, '_'))
  return cutText(cleaned, length).replace(/[. ]+$/, '') || 'report'
}
