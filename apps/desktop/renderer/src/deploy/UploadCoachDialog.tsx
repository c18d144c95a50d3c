import type { DeployServer, ProjectProfile } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { Button } from '../widgets/Button.tsx'
import { CoachPage } from './CoachPage.tsx'
import { RemoteDirPickerDialog } from './RemoteDirPickerDialog.tsx'
import { AT_LOGIN, fromHome, isLost, placeAfter, type ShellPlace } from './remote-path.ts'

interface UploadCoachDialogProps {
  readonly server: DeployServer
  /** What is uploaded, in short. */
  readonly artifactLabel: string | undefined
  readonly artifactKind: ProjectProfile['artifactKind'] | undefined
  readonly initialPath: string
  readonly onClose: () => void
  readonly onServerUpdate: (server: DeployServer) => void
  readonly onSave: (path: string) => void
}

interface Place {
  readonly target: string
  /** Typed or picked: the shell's folder no longer changes it. */
  readonly isChosen: boolean
  readonly shell: ShellPlace
}

/** The user walks to a folder of the server; that is where uploads go. */
export function UploadCoachDialog(props: UploadCoachDialogProps) {
  const { server, artifactLabel, artifactKind, initialPath, onClose, onServerUpdate, onSave } = props
  const [place, setPlace] = useState<Place>({ target: initialPath, isChosen: false, shell: AT_LOGIN })
  const [isPicking, setIsPicking] = useState(false)
  const [home, setHome] = useState('')
  useEffect(() => {
    let isOpen = true
    void callBridge('deploySshListDir', { server }).then((listing) => isOpen && listing?.home && setHome(listing.home))
    return () => {
      isOpen = false
    }
  }, [server])
  const folder = fromHome(place.shell.folder, home)
  const follows = !place.isChosen && place.shell !== AT_LOGIN && folder?.startsWith('/')
  const target = ((follows && folder) || place.target).trim()
  const isAbsolute = /^(?:\/|[a-z]:)/i.test(target)
  const choose = (path: string) => setPlace((now) => ({ ...now, target: path, isChosen: true }))

  return (
    <CoachPage
      title="设置上传目标"
      about="连上服务器 cd 到目标目录 → 下方自动跟随 → 确认回填"
      server={server}
      canSave={isAbsolute}
      hasWork={target !== initialPath}
      onSave={() => onSave(target)}
      onReconnect={() => setPlace((now) => ({ ...now, shell: AT_LOGIN }))}
      onClose={onClose}
      onServerUpdate={onServerUpdate}
      onLine={(command) => setPlace((now) => ({ ...now, shell: placeAfter(now.shell, command) }))}
    >
      <p className="line hint coach__state">
        {isLost(place.shell) ? (
          <span>还不知道当前在哪个目录——请用完整路径 cd 一次，或点「浏览目录」</span>
        ) : place.shell === AT_LOGIN ? (
          <span>
            在上面的终端里 <b className="mono">cd /目标目录</b>（可以先 ls 看看到底在哪）
          </span>
        ) : (
          <span className="cut" title={folder}>
            当前目录 <span className="mono">{folder}</span>
          </span>
        )}
      </p>
      <section>
        <header className="group__head">
          <h2>上传目标</h2>
          <span className="cut grow">制品传到服务器上的哪个位置（上传由系统完成，不用在这里敲 scp）</span>
          <Button
            size="s"
            icon="folder"
            title="连上服务器，鼠标点选目标目录/文件（不用在终端里 cd）"
            onClick={() => setIsPicking(true)}
          >
            浏览目录
          </Button>
          <Button
            size="s"
            look="quiet"
            icon="refresh"
            title="重新跟随演练里的当前目录"
            disabled={!folder}
            onClick={() => setPlace((now) => ({ ...now, isChosen: false, target: folder ?? now.target }))}
          >
            跟随当前目录
          </Button>
        </header>
        <input
          className="field field--l mono"
          spellCheck={false}
          aria-label="上传目标"
          placeholder="/usr/share/nginx/html"
          value={(follows && folder) || place.target}
          onChange={(event) => choose(event.target.value)}
        />
      </section>
      <footer className="hint">
        {artifactLabel ? (
          <>
            本地制品 <span className="mono">{artifactLabel}</span> →{' '}
          </>
        ) : null}
        {target ? (
          <>
            <span className="mono">{target}</span>
            {artifactKind === 'file' ? '（制品覆盖这个文件）' : '（整个目录内容覆盖到这里）'}
          </>
        ) : (
          '还没选定目标——点上方「浏览目录」鼠标点选，或在终端里 cd 过去，或直接手打绝对路径'
        )}
      </footer>
      {isPicking ? (
        <RemoteDirPickerDialog
          server={server}
          title="选择上传目标"
          initialPath={target}
          onClose={() => setIsPicking(false)}
          onSave={(path) => {
            choose(path)
            setIsPicking(false)
          }}
        />
      ) : null}
    </CoachPage>
  )
}
