import { useRef, useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { Lines } from '../widgets/Lines.tsx'
import { loginProblem } from './login-problem.ts'

interface LoginScreenProps {
  readonly onLoggedIn: () => void
}

/** The login itself happens in the user's browser; this card starts it and waits. */
export function LoginScreen({ onLoggedIn }: LoginScreenProps) {
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState('')
  const running = useRef(false)

  async function login() {
    if (running.current) return
    running.current = true
    setBusy(true)
    setProblem('')
    const text = loginProblem(await askBridge('authLogin'))
    running.current = false
    setBusy(false)
    setProblem(text)
    if (!text) onLoggedIn()
  }

  return (
    <>
      <Lines />
      <main className="login">
        <section className="login__card">
          <img src="./logo.png" alt="Pelora-编程助手" draggable={false} />
          <h1>Pelora-编程助手</h1>
          <p className="dim">使用飞书账号登录后使用全部功能</p>
          {problem ? <Notice tone="fail">{problem}</Notice> : null}
          <Button look="primary" busy={busy} onClick={login}>
            {busy ? '正在打开飞书授权…' : '使用飞书登录'}
          </Button>
          <p className="hint">首次登录将自动迁移本机现有数据到你的账号</p>
        </section>
      </main>
    </>
  )
}
