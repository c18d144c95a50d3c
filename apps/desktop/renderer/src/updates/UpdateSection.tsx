/*
 * Lists the published versions, all or those of one platform, and swaps the list for an upload
 * page or for the details of one release. The component stays mounted while these pages change, so
 * the releases, the filter and the running version outlive each of them. The upload page gets the
 * unfiltered list, because a filter must not hide releases from its rules. When one of the two
 * pages reports a change, the list is fetched again.
 */
import './releases.css'
import type { AppPlatform, AppVersionRecord } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { Segment } from '../widgets/Choice.tsx'
import { Empty, Notice, Spinner } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { ReleaseDetail } from './ReleaseDetail.tsx'
import { ReleaseUpload } from './ReleaseUpload.tsx'
import { PLATFORMS, releaseName, sizeText, timeText } from './release-rules.ts'

type Filter = 'all' | AppPlatform
/**
 * The release belongs to the detail page alone, so that page can't be named without one.
 */
type Page =
  | { readonly name: 'list' }
  | { readonly name: 'upload' }
  | { readonly name: 'detail'; readonly release: AppVersionRecord }

/**
 * One shared object, since pages are compared by identity: setting it while the list is already
 * shown changes nothing.
 */
const LIST: Page = { name: 'list' }

/** For administrators: the versions that the cloud offers, to be published, changed and deleted. */
export function UpdateSection() {
  const [runningVersion, setRunningVersion] = useState('')
  // Stays undefined until a first list has come. That tells the spinner from an empty list, which
  // says that nothing has been published yet.
  const [releases, setReleases] = useState<readonly AppVersionRecord[]>()
  const [hasFailed, setHasFailed] = useState(false)
  const [page, setPage] = useState<Page>(LIST)
  const [filter, setFilter] = useState<Filter>('all')

  async function load() {
    const list = await callBridge('updateList')
    // An empty list is an answer and no failure. When a later load fails, the releases fetched
    // before are kept, and their rows stay below the failure notice.
    setHasFailed(!list)
    if (list) setReleases(list)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the section opens
  useEffect(() => {
    // An empty text stands for a version that isn't known, be it not yet or not at all.
    // blockingWarning leaves out its comparison with the running version then.
    void callBridge('appVersion').then((version) => setRunningVersion(version ?? ''))
    void load()
  }, [])

  const backToList = () => setPage(LIST)
  // Each render makes this function anew, and it remembers the page of its render. Say an upload
  // ends after the user has moved on to the details of a release: now is no longer the upload
  // page, so the details stay open and only the list is loaded again.
  const changed = () => {
    // an upload may end long after its page was left
    setPage((now) => (now === page ? LIST : now))
    void load()
  }
  if (page.name === 'upload') {
    return (
      <ReleaseUpload
        releases={releases ?? []}
        runningVersion={runningVersion}
        onBack={backToList}
        onPublished={changed}
      />
    )
  }
  if (page.name === 'detail') {
    return <ReleaseDetail release={page.release} onBack={backToList} onChanged={changed} />
  }

  // The count and the rows both come from this part. It is also empty before anything is loaded,
  // so the empty message below asks for releases as well.
  const shown = releases?.filter(({ platform }) => filter === 'all' || platform === filter) ?? []
  const filtered = filter === 'all' ? '' : `（${PLATFORMS[filter].name}）`
  return (
    <div className="sheet scroll">
      <div className="page page--form">
        <div className="line releases__head">
          <Segment
            label="平台"
            value={filter}
            choices={[
              { value: 'all', label: '全部' },
              { value: 'desktop', label: PLATFORMS.desktop.name, icon: PLATFORMS.desktop.icon },
              { value: 'android', label: PLATFORMS.android.name, icon: PLATFORMS.android.icon },
            ]}
            onChange={setFilter}
          />
          <span className="hint num">
            {shown.length} 个已发布版本{filtered}
          </span>
          <span className="grow" />
          <Button look="primary" icon="upload" onClick={() => setPage({ name: 'upload' })}>
            上传新版本
          </Button>
        </div>
        {hasFailed ? <Notice tone="fail">版本列表加载失败：云服务连不上，或还不支持版本管理</Notice> : null}
        {!releases && !hasFailed ? <Spinner label="正在读取版本列表…" /> : null}
        {releases && !hasFailed && shown.length === 0 ? (
          <Empty icon="upload" title={releases.length === 0 ? '还没有发布过版本' : '该平台还没有发布过版本'}>
            <p>点「上传新版本」发布第一个安装包。</p>
          </Empty>
        ) : null}
        {shown.length > 0 ? (
          <ul className="card releases">
            {shown.map((release) => (
              <li key={release.id}>
                <ReleaseRow release={release} onOpen={() => setPage({ name: 'detail', release })} />
              </li>
            ))}
          </ul>
        ) : null}
      </div>
    </div>
  )
}

/**
 * The whole row is a single button. Its facts are joined beforehand because the same text is shown
 * and serves as the tooltip, where it can be read in full if the row cuts it off.
 */
function ReleaseRow({ release, onOpen }: { readonly release: AppVersionRecord; readonly onOpen: () => void }) {
  const { platform, versionCode, force, fileName, fileSize, createdAt } = release
  const facts = [fileName, sizeText(fileSize), timeText(createdAt)].join(' · ')
  return (
    <button type="button" className="release" onClick={onOpen}>
      <Icon name={PLATFORMS[platform].icon} />
      <span className="cut">
        <span className="line">
          <b className="num">{releaseName(release)}</b>
          <span className="badge badge--line num">code {versionCode}</span>
          {force ? (
            <span className="badge badge--busy">
              <Icon name="alert" size={12} />
              强制
            </span>
          ) : (
            <span className="badge badge--plain">建议</span>
          )}
        </span>
        <span className="hint num cut" title={facts}>
          {facts}
        </span>
      </span>
      <Icon name="chevron-right" size={12} />
    </button>
  )
}
