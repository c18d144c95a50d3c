import type { AppVersionRecord } from '@kelvaron/shared'
import { useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { EditorHead } from '../widgets/EditorHead.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { TextAreaField } from '../widgets/TextField.tsx'
import { LevelField } from './LevelField.tsx'
import { PLATFORMS, releaseName, sizeText, timeText } from './release-rules.ts'

interface ReleaseDetailProps {
  readonly release: AppVersionRecord
  readonly onBack: () => void
  /** It was saved or deleted. */
  readonly onChanged: () => void
}

/** One published version: its level and notes can change, everything else belongs to its package. */
export function ReleaseDetail({ release, onBack, onChanged }: ReleaseDetailProps) {
  const { id, platform, version, versionCode, fileName, fileSize, sha256, createdAt, createdBy } = release
  const [force, setForce] = useState(release.force)
  const [notes, setNotes] = useState(release.notes ?? '')
  const [isBusy, setIsBusy] = useState(false)
  const [isDeleting, setIsDeleting] = useState(false)
  const isEdited = force !== release.force || notes !== (release.notes ?? '')

  async function change(run: () => Promise<boolean>) {
    setIsBusy(true)
    const isDone = await run()
    setIsBusy(false)
    if (isDone) onChanged()
  }
  const save = () => change(async () => Boolean(await callBridge('updatePatch', id, { force, notes })))
  const remove = () => change(async () => (await callBridge('updateDelete', id))?.ok === true)

  return (
    <div className="sheet editor">
      <EditorHead
        title={releaseName(release)}
        icon={PLATFORMS[platform].icon}
        onBack={onBack}
        marks={
          release.force ? (
            <span className="badge badge--busy">
              <Icon name="alert" size={12} />
              强制更新
            </span>
          ) : (
            <span className="badge badge--plain">建议更新</span>
          )
        }
      >
        <Button look="danger" icon="trash" disabled={isBusy} onClick={() => setIsDeleting(true)}>
          删除
        </Button>
        <Button look="primary" busy={isBusy && !isDeleting} disabled={!isEdited || isBusy} onClick={save}>
          {isBusy ? '保存中…' : '保存修改'}
        </Button>
      </EditorHead>
      <div className="editor__body scroll">
        <div className="form">
          <dl className="release__facts">
            <dt>版本号</dt>
            <dd className="num">{version}</dd>
            <dt>versionCode（比较基准）</dt>
            <dd className="num">{versionCode}</dd>
            <dt>安装包</dt>
            <dd className="num">
              {fileName}（{sizeText(fileSize)}）
            </dd>
            <dt>发布时间</dt>
            <dd className="num">{[timeText(createdAt), createdBy].filter(Boolean).join(' · ')}</dd>
            <dt>SHA-256</dt>
            <dd className="mono">{sha256}</dd>
          </dl>
          <LevelField value={force} onChange={setForce} />
          <TextAreaField label="更新说明" rows={5} placeholder="本次更新内容…" value={notes} onText={setNotes} />
        </div>
      </div>
      {isDeleting ? (
        <Dialog
          title={`删除版本 v${version}？`}
          onClose={() => setIsDeleting(false)}
          footer={
            <>
              <Button size="l" onClick={() => setIsDeleting(false)}>
                取消
              </Button>
              <Button size="l" look="danger" busy={isBusy} onClick={remove}>
                确认删除
              </Button>
            </>
          }
        >
          已安装该版本的客户端不受影响；删除后客户端不再检查到此版本。安装包文件一并删除。
        </Dialog>
      ) : null}
    </div>
  )
}
