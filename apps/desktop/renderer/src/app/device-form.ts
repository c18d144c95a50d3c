import type { DeviceInfo, PageBridge } from '@kelvaron/shared'

interface DeviceForm {
  readonly name: string
  /** As typed: with or without the leading `desktop-`. */
  readonly id: string
}

const PREFIX = 'desktop-'

function deviceIdSuffix(id: string): string {
  const text = id.trim()
  return text.startsWith(PREFIX) ? text.slice(PREFIX.length) : text
}

export function isDeviceIdChanged(form: DeviceForm, saved: DeviceInfo): boolean {
  return PREFIX + deviceIdSuffix(form.id) !== saved.deviceId
}

/** Why the form cannot be saved as it stands; empty when it can. */
export function deviceFormProblem(form: DeviceForm): string {
  const suffix = deviceIdSuffix(form.id)
  if (!form.name.trim()) return '本机名称不能为空'
  if (!suffix) return '本机编号不能为空'
  if (!/^[A-Za-z0-9._-]{1,48}$/.test(suffix)) {
    return '编号仅限字母/数字/._-（desktop- 前缀自动添加），最长 48 字符'
  }
  return ''
}

type Save<Method extends 'deviceSetName' | 'deviceSetId'> = (
  value: string,
) => Promise<Awaited<ReturnType<PageBridge[Method]>> | undefined>

/** Stores what changed. `saved` is what holds afterwards, also when only the name was accepted. */
export async function saveDevice(
  form: DeviceForm,
  saved: DeviceInfo,
  setName: Save<'deviceSetName'>,
  setId: Save<'deviceSetId'>,
): Promise<{ readonly saved: DeviceInfo; readonly error: string }> {
  const problem = deviceFormProblem(form)
  if (problem) return { saved, error: problem }
  let now = saved
  const name = form.name.trim()
  if (name !== saved.name) {
    const answer = await setName(name)
    if (!answer?.ok) return { saved: now, error: answer?.error || '本机名称保存失败' }
    now = { ...now, name }
  }
  if (isDeviceIdChanged(form, saved)) {
    const suffix = deviceIdSuffix(form.id)
    const answer = await setId(suffix)
    if (!answer?.ok) return { saved: now, error: answer?.error || '本机编号保存失败' }
    now = { ...now, deviceId: PREFIX + suffix }
  }
  return { saved: now, error: '' }
}
