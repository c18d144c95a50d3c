import type { WindowRoute } from '@kelvaron/shared'

/** Every window shows the one page of the user interface; what follows `#` picks the screen. */
export class PageAddresses {
  readonly #builtPage: string
  readonly #developmentServer: string

  /** `developmentServer` is empty unless pages come from one. */
  constructor(builtPage: string, developmentServer = '') {
    // Chromium writes the letter of a Windows drive large, others as it was typed
    this.#builtPage = builtPage.replace(/(?<=^file:\/\/\/)[a-z](?=:)/, (drive) => drive.toUpperCase())
    this.#developmentServer = developmentServer
  }

  rendererUrl(route: WindowRoute): string {
    return this.#developmentServer ? `${this.#developmentServer}/#${route}` : this.fileRendererUrl(route)
  }

  /** The built page, also when there is a development server. */
  fileRendererUrl(route: WindowRoute): string {
    return `${this.#builtPage}#${route}`
  }

  isOwnPage(url: string): boolean {
    const [page = ''] = url.split('#')
    return page === this.#builtPage || (this.#developmentServer !== '' && this.isOwnOrigin(new URL(url).origin))
  }

  /** Only our own pages may talk to the main process. */
  isOwnOrigin(origin: string): boolean {
    return [this.#builtPage, this.#developmentServer].some((page) => page !== '' && new URL(page).origin === origin)
  }
}
