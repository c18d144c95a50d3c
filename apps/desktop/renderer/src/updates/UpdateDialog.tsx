/*
 * Leads one offered version from the prompt through the download to the start of its installer.
 * The step is a single value: downloading and installing each set a running phase first, then
 * afterDownload or afterInstall turns the bridge's answer into the next step, so a failure ends
 * where it can be tried again. Progress events only move the percentage in between. The footer,
 * the notices and the ways to close follow from that step and from whether the offer is forced.
 */
import './updates.css'
import { isAnyWork, type WorkInProgress } from '@kelvaron/shared'
import { type CSSProperties, useEffect, useRef, useState } from 'react'
import { askBridge, callBridge, useBridgeEvent } from '../base/bridge.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { ConfirmDialog, Dialog } from '../widgets/Dialog.tsx'
import { Notice, Spinner } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { WorkAtStake } from '../widgets/WorkAtStake.tsx'
import { afterDownload, afterInstall, FIRST_STEP, type InstallStep, stepFor } from './install-step.ts'
import type { UpdateOffer } from './update-offers.ts'

/** Also a download that has hardly begun shows that it runs. */
const SHORTEST_BAR = 3

interface UpdateDialogProps {
  readonly info: UpdateOffer
  readonly onClose: () => void
  readonly onSkip: (version: string) => void
}

/** Offers a newer version, fetches it and starts its installer. */
export function UpdateDialog({ info, onClose, onSkip }: UpdateDialogProps) {
  const { current, force, latest } = info
  const [stored, setStep] = useState<InstallStep>(FIRST_STEP)
  // Read through stepFor on each render: if the offer changes from 1.1.0 to 1.2.0 after a
  // download, the stored installer no longer counts and the prompt is back. A download that ends
  // after such a change is stored under the version it was started for, and so is turned down here
  // too.
  const step = stepFor(stored, latest.version)
  const { phase } = step
  /** What would be cut off by the restart that is asked about. */
  const [cutOff, setCutOff] = useState<WorkInProgress>()
  // who can't get a forced version goes on with this one until the next start
  const mayWait = !force || ('error' in step && step.error !== '')
  // A forced offer can't be closed at first. A failed download puts its error into the step, which
  // makes mayWait true and brings the ways to close; a new try has no error field and takes them
  // away again. While something is downloading or installing, no offer can be closed.
  const mayClose = mayWait && phase !== 'downloading' && phase !== 'installing'

  useBridgeEvent('onUpdateProgress', (progress) => {
    if (progress.phase !== 'download') return
    // The updater form sees the step of this moment, not that of the render the listener came
    // from. Progress that arrives after the download has ended is dropped, so it can't bring a
    // finished step back to the bar.
    setStep((now) => (now.phase === 'downloading' ? { ...now, pct: progress.pct } : now))
  })

  // The pressed button is gone: the keyboard stays in the dialog all the same.
  const content = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each phase come other buttons
  useEffect(() => {
    // The browser falls back to the body when the focused element is removed. Only then is the
    // focus moved; if it is on something that still exists, it stays there.
    if (document.activeElement === document.body) content.current?.focus({ preventScroll: true })
  }, [phase])

  async function download() {
    setStep({ phase: 'downloading', pct: 0 })
    setStep(afterDownload(latest.version, await askBridge('updateDownload', latest)))
  }

  async function askToInstall() {
    const work = await callBridge('workInProgress')
    // No answer counts as no work, and the installer starts without a question. Otherwise the work
    // is kept for the ConfirmDialog below, and its confirmation calls install.
    if (work && isAnyWork(work)) setCutOff(work)
    else await install()
  }

  async function install() {
    setCutOff(undefined)
    // The offer may have changed while the question stood open. stepFor has then turned the step
    // back to the prompt, and nothing is started. The check also narrows the type, so that there
    // is an installer to read.
    if (step.phase !== 'downloaded') return
    const { installer } = step
    // The installer goes along into this phase, so that a failed start can return to the
    // downloaded step with the same file and needs no second download.
    setStep({ phase: 'installing', installer })
    setStep(afterInstall(installer, await askBridge('updateInstall', installer.path)))
  }

  // One MB is 1_048_576 bytes here, so 101_000_000 bytes read as 96.3 MB. A size that is missing
  // or 0 leaves the whole part out.
  const size = latest.fileSize ? ` · 安装包 ${(latest.fileSize / 1_048_576).toFixed(1)} MB` : ''
  return (
    <Dialog
      icon="download"
      title={`发现新版本 v${latest.version}`}
      badge={force ? <span className="badge badge--busy">强制更新</span> : undefined}
      width={460}
      locked={!mayClose}
      onClose={onClose}
      tools={mayClose ? <IconButton icon="close" label="稍后" onClick={onClose} /> : null}
      footer={
        <>
          {step.phase === 'prompt' && mayWait ? (
            <>
              {force ? null : (
                <Button
                  size="l"
                  look="quiet"
                  onClick={() => {
                    // Skipping only remembers the version for later offers and leaves the present
                    // one standing, so the dialog has to be closed as well.
                    onSkip(latest.version)
                    onClose()
                  }}
                >
                  跳过此版本
                </Button>
              )}
              <span className="grow" />
              <Button size="l" onClick={onClose}>
                稍后
              </Button>
            </>
          ) : null}
          {step.phase === 'prompt' ? (
            <Button size="l" look="primary" icon="download" onClick={download}>
              立即更新
            </Button>
          ) : null}
          {step.phase === 'downloading' ? (
            <div className="dialog__work">
              <span className="bar" role="progressbar" aria-label="下载进度" aria-valuenow={step.pct}>
                <i style={{ '--at': `${Math.max(SHORTEST_BAR, step.pct)}%` } as CSSProperties} />
              </span>
              <span>下载中 {step.pct}%</span>
            </div>
          ) : null}
          {step.phase === 'downloaded' ? (
            <>
              <output className="dialog__work">
                <Icon name="check-circle" />
                <span>
                  <span className="sr">✓ </span>安装包已下载完成
                </span>
              </output>
              <Button size="l" look="primary" onClick={askToInstall}>
                安装并重启
              </Button>
            </>
          ) : null}
          {step.phase === 'installing' ? (
            <div className="dialog__work">
              <Spinner label="正在启动安装器…" />
            </div>
          ) : null}
        </>
      }
    >
      {/* It comes by itself, perhaps while somebody types: an Enter meant for an agent must not choose anything. */}
      <div ref={content} className="update" tabIndex={-1} data-first-focus="">
        <p className="hint num">
          当前 v{current}
          {size}
        </p>
        {latest.notes ? (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll it
          <section className="notes" aria-label="更新说明" tabIndex={0}>
            {latest.notes}
          </section>
        ) : null}
        {phase === 'prompt' && !mayWait ? (
          <Notice tone="busy" icon="alert">
            该版本为强制更新，需更新后才能继续使用。
          </Notice>
        ) : null}
        {'error' in step && step.error ? <Notice tone="fail">{step.error}</Notice> : null}
        {cutOff ? (
          <ConfirmDialog
            title="现在安装并重启？"
            confirm="安装并重启"
            danger
            onConfirm={() => void install()}
            onClose={() => setCutOff(undefined)}
          >
            <WorkAtStake work={cutOff} by="重启" />
          </ConfirmDialog>
        ) : null}
      </div>
    </Dialog>
  )
}
