import { type CSSProperties, useEffect, useState } from 'react'
import { askBridge, useBridgeEvent } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Spinner } from '../widgets/Feedback.tsx'
import { downloadMessage, type PhoneAppInfo, readPhoneApp, versionLine } from './phone-app.ts'

/** The phone app: a code to scan, or the package to save. */
export function PhoneAppCard() {
  const [info, setInfo] = useState<PhoneAppInfo | null>(null)
  /** null: no download runs. */
  const [percent, setPercent] = useState<number | null>(null)
  const [message, setMessage] = useState('')

  useEffect(() => void askBridge('appMobileLatest').then((result) => setInfo(readPhoneApp(result))), [])
  useBridgeEvent('onAppMobileDlProgress', ({ pct }) => setPercent((now) => (now === null ? null : Math.round(pct))))

  if (!info) {
    return (
      <section className="card phoneapp">
        <Spinner label="正在读取最新版本…" />
      </section>
    )
  }
  if (!info.ok) {
    return <section className="card phoneapp dim">暂时拿不到移动端应用的下载链接：{info.error}</section>
  }

  const download = async () => {
    const { url, version, fileName, fileSize } = info
    if (!url || percent !== null) return
    setPercent(0)
    setMessage('')
    const result = await askBridge('appMobileDownload', { url, version, fileName, fileSize })
    setPercent(null)
    setMessage(downloadMessage(result))
  }

  return (
    <section className="card phoneapp">
      {info.qr ? <img className="qr" src={info.qr} alt="移动端下载二维码" title={info.url} draggable={false} /> : null}
      <div className="grow">
        <p className="phoneapp__title">移动端扫码下载安装</p>
        <p className="hint">{versionLine(info)}</p>
        <Button icon="download" busy={percent !== null} disabled={!info.url} onClick={download}>
          {percent === null ? '下载 APK' : `下载中 ${percent}%`}
        </Button>
        {percent === null ? null : (
          <div className="line phoneapp__progress">
            <div className="bar grow" role="progressbar" aria-label="下载进度" aria-valuenow={percent}>
              <i style={{ '--at': `${percent}%` } as CSSProperties} />
            </div>
            <span className="num hint">{percent}%</span>
          </div>
        )}
        {message ? (
          <p className="hint phoneapp__message" role="status">
            {message}
          </p>
        ) : null}
      </div>
    </section>
  )
}
