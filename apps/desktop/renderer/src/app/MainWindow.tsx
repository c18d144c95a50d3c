import type { AuthState } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { useBridgeEvent } from '../base/bridge.ts'
import { themeShellClass } from '../base/theme-manager.ts'
import { useAppearance } from '../base/use-appearance.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { bringOwnDrafts } from '../compose/own-drafts.ts'
import { UpdateOffers } from '../updates/update-offers.ts'
import { classNames } from '../widgets/class-names.ts'
import { Spinner } from '../widgets/Feedback.tsx'
import { Frame } from './Frame.tsx'
import { LoginScreen } from './LoginScreen.tsx'
import { checkLogin } from './login-check.ts'
import { QuitQuestion } from './QuitQuestion.tsx'

/** First the login, then everything else. */
export function MainWindow() {
  const appearance = useAppearance()
  const [login, setLogin] = useState<AuthState | null>(null)
  const showLogin = useStableCallback((login: AuthState) => {
    if (login.user) bringOwnDrafts(login.user.id)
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
      ) : login.loggedIn ? (
        <Frame appearance={appearance} user={login.user} offers={offers} />
      ) : (
        <LoginScreen onLoggedIn={() => void checkLogin(showLogin)} />
      )}
      <QuitQuestion />
    </div>
  )
}
