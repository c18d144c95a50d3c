import { localUser } from './accounts.ts'
import { loginPage } from './login-page.ts'
import type { Answer, Ground, Section } from './sections.ts'

/** One press in the browser logs the user of this machine in. */
export function loginSection({ accounts, url }: Ground): Section {
  const show = (login: string): Answer => {
    const { status } = accounts.loginOf(login)
    return { status: status === 'expired' ? 404 : 200, html: loginPage(status, localUser().displayName) }
  }
  return {
    open: {
      'POST /api/v1/auth/feishu/login': () => {
        const login = accounts.startLogin()
        return { json: { state: login, authUrl: `${url()}/login?state=${login}` } }
      },
      'GET /login': ({ query }) => show(query.get('state') ?? ''),
      'POST /login': ({ query, body }) => {
        const login = query.get('state') ?? ''
        accounts.decide(login, (body as { answer?: unknown } | undefined)?.answer === 'allow')
        return show(login)
      },
      'GET /api/v1/auth/poll': ({ query }) => ({ json: accounts.loginOf(query.get('state') ?? '') }),
    },
    users: {
      'GET /api/v1/auth/me': (user) => ({ json: { user } }),
    },
  }
}
