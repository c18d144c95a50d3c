import { basename, dirname } from 'node:path'
import type { UserNotice } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'

/** One full disk stops many files at once. */
const PAUSE_MS = 10 * 60_000

/** What the user has to know of Pelora's own files. */
export function storageNotices(tell: (notice: UserNotice) => void) {
  const warn = (title: string, body: string) => tell({ title, body, kind: 'failed', stays: true })
  let lastNotSavedAt = Number.NEGATIVE_INFINITY
  return {
    settingsReset: (keptAside: string) => warn('设置已恢复默认', `原来的设置文件已损坏，保留在 ${keptAside}`),
    storesDamaged(files: readonly string[]) {
      if (files.length === 0) return
      const names = files.map((file) => basename(file)).join('、')
      warn('部分数据已损坏', `${names} 没有完整载入，原文件会保留在 ${dirname(files[0]!)}`)
    },
    copiedFromOther: () =>
      warn(
        '这台电脑沿用了另一台的编号',
        '数据是从另一台电脑复制来的。那台如果也还在用，请在这里的「更多 → 本机设置」改「本机编号」：否则定时任务会在两台上各执行一次，手机也分不清它们。',
      ),
    notSaved() {
      if (steadyNow() - lastNotSavedAt < PAUSE_MS) return
      lastNotSavedAt = steadyNow()
      warn(
        '改动暂时无法保存',
        '磁盘可能已满，或数据文件不能写入。任务照常执行，腾出空间后会自动保存；在那之前退出会丢失新的任务和改动。',
      )
    },
  }
}
