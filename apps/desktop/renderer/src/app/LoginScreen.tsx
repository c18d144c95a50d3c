import type { LoginPage } from '@kelvaron/shared'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { askBridge, callBridge, useBridgeEvent } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Button } from '../widgets/Button.tsx'
import { CopyButton } from '../widgets/CopyButton.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { Lines } from '../widgets/Lines.tsx'
import { loginProblem } from './login-problem.ts'
import { isOwnCloud } from './own-cloud.ts'
import { SystemButtons } from './WindowButtons.tsx'

interface LoginScreenProps {
  readonly onLoggedIn: () => void
}

/** The login itself happens in the user's browser; this card starts it and waits. */
export function LoginScreen({ onLoggedIn }: LoginScreenProps) {
  const [isOpening, setOpening] = useState(false)
  /** Waits for the user, who may have closed it by now and want it again. */
  const [page, setPage] = useState<LoginPage>()
  const [problem, setProblem] = useState('')
  /** A press while an earlier one still waits joins the same login; only the last one is answered here. */
  const presses = useRef(0)
  const [needsNoAccount, setNeedsNoAccount] = useState(false)
  useEffect(() => {
    void callBridge('getCloudApiBase').then((address = '') => setNeedsNoAccount(isOwnCloud(address)))
  }, [])

  useBridgeEvent('onLoginPage', (shown) => {
    setPage(shown)
    setOpening(false)
  })

  async function login() {
    if (isOpening) return
    const press = ++presses.current
    setOpening(true)
    setProblem('')
    const text = loginProblem(await askBridge('authLogin'))
    if (press !== presses.current) return
    setOpening(false)
    setPage(undefined)
    setProblem(text)
    if (!text) onLoggedIn()
  }

  // there is nothing else that Enter could mean here
  const onEnter = useStableCallback((event: KeyboardEvent) => {
    if (event.key === 'Enter' && !event.repeat && !(event.target as Element).closest('button')) void login()
  })
  // before the first drawing: whoever sees the screen may press at once
  useLayoutEffect(() => {
    window.addEventListener('keydown', onEnter)
    return () => window.removeEventListener('keydown', onEnter)
  }, [onEnter])

  return (
    <>
      <Lines />
      <main className="login">
        <section className="login__card">
          <img src="./logo.png" alt="Pelora-编程助手" draggable={false} />
          <h1>Pelora-编程助手</h1>
          <p className="dim">使用飞书账号登录后使用全部功能</p>
          {problem ? <Notice tone="fail">{problem}</Notice> : null}
          {page ? (
            <Notice
              tone={page.isOpened ? 'wait' : 'fail'}
              action={<CopyButton textOf={() => page.url} title="复制授权页面的地址" plain />}
            >
              {page.isOpened
                ? '请在浏览器里完成授权。没有看到页面？复制地址自己打开。'
                : '打不开浏览器。请复制地址，在浏览器里打开并完成授权。'}
            </Notice>
          ) : null}
          <Button look="primary" busy={isOpening} onClick={login}>
            {isOpening ? '正在打开飞书授权…' : page ? '重新打开授权页面' : '使用飞书登录'}
          </Button>
          {needsNoAccount ? <p>没有飞书账号也能登录，云服务就在本机</p> : null}
          <p className="hint">首次登录将自动迁移本机现有数据到你的账号</p>
        </section>
        <div className="titlebar__win login__win">
          <SystemButtons />
        </div>
      </main>
    </>
  )
}
