import type { AuthState, AuthUser } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { useBridgeEvent } from '../base/bridge.ts'
import { themeShellClass } from '../base/theme-manager.ts'
import { useAppearance } from '../base/use-appearance.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { bringOwnDrafts } from '../compose/own-drafts.ts'
import { UpdateOffers } from '../updates/update-offers.ts'
import { classNames } from '../widgets/class-names.ts'
import { InSight } from '../widgets/Dialog.tsx'
import { Spinner } from '../widgets/Feedback.tsx'
import { Frame } from './Frame.tsx'
import { LoginScreen } from './LoginScreen.tsx'
import { checkLogin } from './login-check.ts'
import { QuitQuestion } from './QuitQuestion.tsx'

/** First the login, then everything else. */
export function MainWindow() {
  const appearance = useAppearance()
  const [login, setLogin] = useState<AuthState | null>(null)
  /** Stays when the cloud ends the login: back again, he finds his forms as he left them. */
  const [user, setUser] = useState<AuthUser | null>(null)
  const showLogin = useStableCallback((login: AuthState) => {
    if (login.user) {
      bringOwnDrafts(login.user.id)
      setUser(login.user)
    }
    setLogin(login)
  })
  const [offers] = useState(() => new UpdateOffers())

  useEffect(() => void checkLogin(showLogin), [showLogin])
  useBridgeEvent('onAuthState', showLogin)
  useEffect(() => offers.start(), [offers])

  const { themeId, bgImage } = appearance
  return (
    <div className={classNames('win app-shell', themeShellClass(themeId), bgImage && 'has-bg-image')}>
      <div className="wall" />
      {login === null ? (
        <div className="login">
          <Spinner label="正在检查登录状态" quiet />
        </div>
      ) : login.loggedIn ? null : (
        <LoginScreen onLoggedIn={() => void checkLogin(showLogin)} />
      )}
      {user ? (
        <InSight value={login?.loggedIn === true}>
          <Frame key={user.id} appearance={appearance} user={user} offers={offers} />
        </InSight>
      ) : null}
      <QuitQuestion />
    </div>
  )
}
