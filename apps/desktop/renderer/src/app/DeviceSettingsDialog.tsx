/*
 * Shows this computer's name, number and pairing code and saves changes to the first two. `saved`
 * holds what is stored, `name` and `id` what stands in the fields; the difference decides about
 * the warning and about the question on leaving. Until the stored values have arrived, `saved` is
 * null and the fields are disabled. After a successful save the dialog closes by itself.
 */
import type { AuthUser, DeviceInfo } from '@kelvaron/shared'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { copyText } from '../base/clipboard.ts'
import { isComposed } from '../base/composed-key.ts'
import { Button } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { isEdited, useLeaving } from '../widgets/Leaving.tsx'
import { TextField } from '../widgets/TextField.tsx'
import { isDeviceIdChanged, saveDevice } from './device-form.ts'

/** Long enough to read that it was saved. */
const CLOSE_DELAY_MS = 800

interface DeviceSettingsDialogProps {
  readonly user: AuthUser | null
  readonly onClose: () => void
}

/** The name and the number under which the phone finds this computer. */
export function DeviceSettingsDialog({ user, onClose }: DeviceSettingsDialogProps) {
  const [saved, setSaved] = useState<DeviceInfo | null>(null)
  const [name, setName] = useState('')
  const [id, setId] = useState('')
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')
  const [message, setMessage] = useState('')
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)

  const nameField = useRef<HTMLInputElement>(null)
  // The name field can't take the focus while it is disabled, so this waits for the values. The
  // effect depends on the boolean, not on `saved`: a later save replaces that object and must not
  // move the cursor.
  const loaded = saved !== null
  useEffect(() => {
    if (loaded) nameField.current?.focus()
  }, [loaded])

  // In a low window the form scrolls, and what is wrong stands at its end.
  const problem = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (error) problem.current?.scrollIntoView({ block: 'nearest' })
  }, [error])

  useEffect(() => {
    void callBridge('deviceGetInfo').then((info) => {
      // Without a number there is nothing to compare with or save over: `saved` stays null and the
      // form stays disabled below the error.
      if (!info?.deviceId) {
        setError('读取本机信息失败')
        return
      }
      setSaved(info)
      setName(info.name)
      setId(info.deviceId)
    })
    // Without this, a dialog closed by hand within the 800 ms would call `onClose` a second time.
    return () => clearTimeout(closing.current)
  }, [])

  async function save() {
    // The button is disabled in these cases, but the Enter key gets here as well.
    if (!saved || saving) return
    setSaving(true)
    // Clearing first also makes the same error count as a change when it comes again, so it is
    // scrolled into view once more.
    setError('')
    setMessage('')
    const result = await saveDevice(
      { name, id },
      saved,
      (value) => callBridge('deviceSetName', value),
      (value) => callBridge('deviceSetId', value),
    )
    setSaving(false)
    // Taken over even when there is an error, so the next comparison starts from what saveDevice
    // returned as stored.
    setSaved(result.saved)
    setError(result.error)
    // The fields keep what was typed, ready to be corrected, and the dialog stays open.
    if (result.error) return
    // Shows the number as it was stored, which need not be exactly what was typed.
    setId(result.saved.deviceId)
    setMessage('已保存，手机端电脑列表即时生效')
    closing.current = setTimeout(onClose, CLOSE_DELAY_MS)
  }
  const { leave, question } = useLeaving({
    // Before the values have loaded there is nothing to lose, so leaving asks no question.
    hasUnsavedWork: () => saved !== null && isEdited([name, id], [saved.name, saved.deviceId]),
    onSave: () => void save(),
    onLeave: onClose,
  })

  async function copy(text: string, message: string) {
    // The confirmation appears only if the copying worked; a failure shows nothing.
    if (await copyText(text)) setMessage(message)
  }

  const saveOnEnter = (event: KeyboardEvent) => {
    // An Enter that only confirms a word in an input method, as when typing Chinese, must not save
    // the form.
    if (event.key === 'Enter' && !isComposed(event.nativeEvent)) void save()
  }
  const disabled = !saved || saving

  return (
    <Dialog
      title="本机设置"
      onClose={leave}
      width={440}
      footer={
        <>
          <Button size="l" onClick={leave}>
            取消
          </Button>
          <Button size="l" look="primary" disabled={disabled} busy={saving} onClick={save}>
            {saving ? '保存中…' : '保存'}
          </Button>
        </>
      }
    >
      <div className="form">
        <TextField
          label="用户名"
          note="登录账号显示名（飞书带入），只读"
          value={user?.displayName || '未登录'}
          readOnly
          disabled
          onText={() => {}}
        />
        <TextField
          label="本机名称"
          note="手机端「电脑端」列表的显示名"
          placeholder="如：公司笔记本"
          maxLength={32}
          ref={nameField}
          value={name}
          disabled={disabled}
          onText={setName}
          onKeyDown={saveOnEnter}
        />
        <TextField
          label="本机编号"
          note="手机端选择多台电脑的唯一标识"
          mono
          maxLength={64}
          spellCheck={false}
          value={id}
          disabled={disabled}
          onText={setId}
          after={
            <Button size="l" title="复制完整编号" disabled={!id} onClick={() => copy(id, '编号已复制')}>
              复制
            </Button>
          }
        />
        <TextField
          label="配对码"
          note="在手机端添加这台电脑时输入"
          mono
          readOnly
          value={saved?.pairCode ?? ''}
          onText={() => {}}
          after={
            <Button
              size="l"
              title="复制配对码"
              disabled={!saved}
              onClick={() => copy(saved?.pairCode ?? '', '配对码已复制')}
            >
              复制
            </Button>
          }
        />
        {saved && isDeviceIdChanged({ name, id }, saved) ? (
          <Notice tone="busy" icon="alert">
            修改编号 =
            换身份：本机将以新编号重新注册云端，手机端需重新选择这台电脑；绑定旧编号的定时任务将不再由本机执行。仅在两台电脑编号撞车等必要时修改。
          </Notice>
        ) : null}
        {error ? (
          <div ref={problem}>
            <Notice tone="fail">{error}</Notice>
          </div>
        ) : null}
        {message ? (
          <p className="hint" role="status">
            {message}
          </p>
        ) : null}
      </div>
      {question}
    </Dialog>
  )
}
