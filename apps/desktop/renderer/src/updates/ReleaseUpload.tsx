import type { AppVersionRecord } from '@kelvaron/shared'
import { type CSSProperties, useState } from 'react'
import { askBridge, callBridge, useBridgeEvent } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { ChoiceCards } from '../widgets/Choice.tsx'
import { EditorHead } from '../widgets/EditorHead.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { isEdited, useLeaving } from '../widgets/Leaving.tsx'
import { TextAreaField, TextField } from '../widgets/TextField.tsx'
import { LevelField } from './LevelField.tsx'
import {
  blockingWarning,
  codeOf,
  isComplete,
  NEW_RELEASE,
  PLATFORMS,
  type ReleaseDraft,
  sizeText,
  withFile,
} from './release-rules.ts'

interface ReleaseUploadProps {
  readonly releases: readonly AppVersionRecord[]
  readonly runningVersion: string
  readonly onBack: () => void
  readonly onPublished: () => void
}

/** Publishes a package. What clients would not take, or would be offered for ever, can't be published. */
export function ReleaseUpload({ releases, runningVersion, onBack, onPublished }: ReleaseUploadProps) {
  const [draft, setDraft] = useState(NEW_RELEASE)
  const [isUploading, setIsUploading] = useState(false)
  /** undefined until the first one arrives. */
  const [percent, setPercent] = useState<number>()
  const [error, setError] = useState('')
  const { platform, version, force, notes, file } = draft
  const change = (fields: Partial<ReleaseDraft>) => setDraft((now) => ({ ...now, ...fields }))
  const warning = blockingWarning(draft, releases, runningVersion)

  useBridgeEvent('onUpdateProgress', ({ phase, pct }) => {
    if (phase === 'upload') setPercent(pct)
  })

  async function pick() {
    const picked = await callBridge('updatePickFile', platform)
    if (picked) setDraft((now) => (now.platform === platform ? withFile(now, picked) : now))
  }

  async function publish() {
    if (!file) return
    setIsUploading(true)
    setPercent(undefined)
    setError('')
    const { answer, failure } = await askBridge('updateUpload', {
      filePath: file.path,
      platform,
      version: version.trim(),
      versionCode: Number(codeOf(draft, releases)),
      force,
      notes: notes.trim() || undefined,
    })
    setIsUploading(false)
    if (answer?.ok) onPublished()
    else setError(answer?.error || failure || '上传失败')
  }

  const { leave, question } = useLeaving({ hasUnsavedWork: () => isEdited(draft, NEW_RELEASE), onLeave: onBack })

  return (
    <div className="sheet editor">
      <EditorHead title="上传新版本" onBack={leave}>
        <Button onClick={leave}>取消</Button>
        <Button
          look="primary"
          icon="upload"
          busy={isUploading}
          disabled={warning !== '' || !isComplete(draft, releases)}
          onClick={publish}
        >
          {isUploading ? '上传中…' : '发布'}
        </Button>
      </EditorHead>
      <div className="editor__body scroll">
        <div className="form">
          <div>
            <p className="label">平台</p>
            <ChoiceCards
              label="平台"
              value={platform}
              choices={(['desktop', 'android'] as const).map((value) => {
                const { name, icon, about } = PLATFORMS[value]
                return { value, label: name, icon, about }
              })}
              onChange={(chosen) => change({ platform: chosen, file: undefined })}
            />
          </div>
          <div>
            <p className="label">安装包文件</p>
            <div className="line">
              <Button size="l" icon="file-up" disabled={isUploading} onClick={pick}>
                {file ? '重新选择' : '选择文件'}
              </Button>
              {file ? (
                <span className="cut num">
                  {file.name}
                  <span className="dim"> · {sizeText(file.size)}</span>
                </span>
              ) : null}
            </div>
          </div>
          <div className="form__pair">
            <TextField
              label="版本号（展示用）"
              value={version}
              placeholder={`如 ${PLATFORMS[platform].exampleVersion}`}
              spellCheck={false}
              onText={(text) => change({ version: text })}
            />
            <TextField
              label="versionCode（比最新大，自动建议）"
              value={codeOf(draft, releases)}
              inputMode="numeric"
              onText={(text) => change({ versionCode: text.replace(/\D/g, '') })}
            />
          </div>
          <LevelField value={force} onChange={(chosen) => change({ force: chosen })} />
          <TextAreaField
            label="更新说明"
            rows={6}
            placeholder="本次更新内容，一行一条…"
            value={notes}
            onText={(text) => change({ notes: text })}
          />
        </div>
      </div>
      {isUploading || warning || error ? (
        <footer className="editor__foot">
          {isUploading ? <UploadBar percent={percent} size={file?.size ?? 0} /> : null}
          {warning && !isUploading ? (
            <Notice tone="busy" icon="alert">
              {warning}
            </Notice>
          ) : null}
          {error && !isUploading ? <Notice tone="fail">{error}</Notice> : null}
        </footer>
      ) : null}
      {question}
    </div>
  )
}

function UploadBar({ percent, size }: { readonly percent: number | undefined; readonly size: number }) {
  const isKnown = percent !== undefined
  return (
    <div className="release__progress">
      <span
        className={isKnown ? 'bar' : 'bar bar--any'}
        role="progressbar"
        aria-label="上传进度"
        aria-valuenow={percent}
      >
        <i style={isKnown ? ({ '--at': `${percent}%` } as CSSProperties) : undefined} />
      </span>
      <span>
        {isKnown ? `上传中 ${percent}% · ` : '正在上传 '}
        {sizeText(size)}，大文件请稍候…
      </span>
    </div>
  )
}
