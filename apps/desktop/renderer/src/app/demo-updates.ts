/*
 * Plays checking, downloading and publishing of versions. The offer is fixed when `demoUpdates` is
 * called, while the list of releases changes with uploads and deletions. Transfers report through
 * `tell` and resolve only after their progress has run through.
 */
import type { AppVersionRecord, UpdateCheckResult, ValueOf } from '@kelvaron/shared'
import type { DemoAnswers } from './demo-answers.ts'

const STEP_MS = 60

/**
 * Every fourth version code is a forced one: 40 is, 43 and 37 are not. This flag is separate from
 * the `force` of the offer.
 */
const release = (platform: 'desktop' | 'android', version: string, versionCode: number): AppVersionRecord => ({
  id: `${platform}-${versionCode}`,
  platform,
  version,
  versionCode,
  force: versionCode % 4 === 0,
  notes: '新增\n· 任务清单可以按天查看，历史日只读\n修复\n· 窗口很窄时，最后一个标签点不到',
  fileName: `pelora-${version}-code${versionCode}.${platform === 'desktop' ? 'exe' : 'apk'}`,
  fileSize: 101_082_000,
  sha256: '9f2c41d7a8e05b66',
  createdAt: Date.UTC(2026, 6, versionCode % 28),
  createdBy: '林知远',
})

/** `?update` offers a new version, which can't be skipped with `?update=forced`, and lets the user publish others. */
export function demoUpdates(
  scene: URLSearchParams,
  userId: string,
  tell: (progress: ValueOf<'onUpdateProgress'>) => void,
): DemoAnswers {
  const newest = release('desktop', '2.5.0', 43)
  let releases = scene.has('empty') ? [] : [newest, release('android', '1.8.2', 37), release('desktop', '2.4.1', 40)]
  // Changes the page itself: the current user is entered as administrator in the meta tag. Without
  // such a tag nothing happens.
  if (scene.has('update')) document.querySelector('meta[name="administrators"]')?.setAttribute('content', userId)

  const move = async (phase: 'upload' | 'download') => {
    // Both ends are told, so 101 steps of 60 ms take about six seconds.
    for (let pct = 0; pct <= 100; pct++) {
      tell({ phase, pct })
      await new Promise((resolve) => setTimeout(resolve, STEP_MS))
    }
  }
  // A bare `?update` reads as an empty string: the version is offered, but not forced.
  const found: UpdateCheckResult = {
    current: '2.4.1',
    latest: scene.has('update') ? newest : null,
    updateAvailable: scene.has('update'),
    force: scene.get('update') === 'forced',
  }
  return {
    updateCheck: async () => found,
    updatePending: async () => null,
    updateDownload: async () => {
      await move('download')
      return { ok: true, path: newest.fileName }
    },
    // as when the installer has started: Pelora would end now
    updateInstall: async () => ({ ok: true }),
    updateList: async () => releases,
    updateDelete: async (id) => {
      releases = releases.filter((other) => other.id !== id)
      return { ok: true }
    },
    updatePickFile: async () => ({ path: '/a.exe', name: 'Pelora-Setup-2.6.0-code44.exe', size: 101_190_000 }),
    // The new release joins the list only after the progress has reached 100, and goes in front.
    updateUpload: async ({ platform, version, versionCode = 0 }) => {
      await move('upload')
      releases = [release(platform, version, versionCode), ...releases]
      return { ok: true }
    },
  }
}
