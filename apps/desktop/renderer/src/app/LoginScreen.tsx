import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Button } from '../widgets/Button.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { Lines } from '../widgets/Lines.tsx'
import { loginProblem } from './login-problem.ts'

const LABELS = { start: '使用飞书登录', opening: '正在打开飞书授权…', waiting: '重新打开授权页面' }

interface LoginScreenProps {
  readonly onLoggedIn: () => void
}

/** Who has closed the page in the browser by then may want it again. */
const REOPEN_AFTER_MS = 5000

/** The login itself happens in the user's browser; this card starts it and waits. */
export function LoginScreen({ onLoggedIn }: LoginScreenProps) {
  const [step, setStep] = useState<'start' | 'opening' | 'waiting'>('start')
  const [problem, setProblem] = useState('')
  /** A press while an earlier one still waits joins the same login; only the last one is answered here. */
  const presses = useRef(0)

  useEffect(() => {
    if (step !== 'opening') return
    const timer = setTimeout(() => setStep('waiting'), REOPEN_AFTER_MS)
    return () => clearTimeout(timer)
  }, [step])

  async function login() {
    if (step === 'opening') return
    const press = ++presses.current
    setStep('opening')
    setProblem('')
    const text = loginProblem(await askBridge('authLogin'))
    if (press !== presses.current) return
    setStep('start')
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
          <Button look="primary" busy={step === 'opening'} onClick={login}>
            {LABELS[step]}
          </Button>
          <p className="hint">首次登录将自动迁移本机现有数据到你的账号</p>
        </section>
      </main>
    </>
  )
}
