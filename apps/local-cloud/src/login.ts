import { localUser } from './accounts.ts'
import { loginPage } from './login-page.ts'
import type { Answer, Ground, Section } from './sections.ts'

/**
 * Their addresses stand among the browser's arguments, which everybody on this machine can read. So they lie outside the
 * secret path, and only let somebody say yes or no to one login, whose token goes to the desktop that began it.
 */
export const LOGIN_PAGES = '/login/'

/** One press in the browser logs the user of this machine in. */
export function loginSection({ accounts, url }: Ground): Section {
  const show = (page: string): Answer => {
    const { status } = accounts.loginOfPage(page)
    return { status: status === 'expired' ? 404 : 200, html: loginPage(status, localUser().displayName) }
  }
  return {
    open: {
      'POST /api/v1/auth/feishu/login': () => {
        const { state, page } = accounts.startLogin()
        return { json: { state, authUrl: new URL(LOGIN_PAGES + page, url()).href } }
      },
      [`GET ${LOGIN_PAGES}:page`]: ({ parameters: { page = '' } }) => show(page),
      [`POST ${LOGIN_PAGES}:page`]: ({ parameters: { page = '' }, body }) => {
        accounts.decide(page, (body as { answer?: unknown } | undefined)?.answer === 'allow')
        return show(page)
      },
      'GET /api/v1/auth/poll': ({ query }) => ({ json: accounts.loginOf(query.get('state') ?? '') }),
    },
    users: {
      'GET /api/v1/auth/me': (user) => ({ json: { user } }),
    },
  }
}
