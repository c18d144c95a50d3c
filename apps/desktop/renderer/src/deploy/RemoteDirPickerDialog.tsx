import './remote-folders.css'
import type { DeployServer } from '@kelvaron/shared'
import { type KeyboardEvent, memo, useLayoutEffect, useRef, useState } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Dialog } from '../widgets/Dialog.tsx'
import { Spinner } from '../widgets/Feedback.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { moveFocus, passFocus, useEscape, useFocusReturn } from '../widgets/layers.ts'
import { joinRemotePath, remoteParentDir } from './remote-path.ts'
import { type RemoteBrowser, useRemoteFolder } from './use-remote-folder.ts'

/** The server's answer ends about here. */
const MANY_ENTRIES = 4990

interface RemoteDirPickerDialogProps {
  readonly server: DeployServer
  readonly title: string
  /** Empty: the home folder. A file, or a folder still to be made, opens the folder that it is in. */
  readonly initialPath: string
  readonly onClose: () => void
  readonly onSave: (path: string) => void
}

/** Picks a folder or file of a server by mouse or keyboard. */
export function RemoteDirPickerDialog(props: RemoteDirPickerDialogProps) {
  const { server, title, initialPath, onClose, onSave } = props
  const folder = useRemoteFolder(server, initialPath)
  const [isNaming, setIsNaming] = useState(false)
  const { path, home, isReading, error, selectedFile, selectedFolder } = folder
  const typed = path.trim()
  const picked = selectedFile ? joinRemotePath(typed, selectedFile) : selectedFolder || typed
  return (
    <Dialog
      title={title}
      icon="server"
      badge={`${server.user}@${server.host}`}
      width={560}
      onClose={onClose}
      footer={
        <>
          <Button size="l" onClick={onClose}>
            取消
          </Button>
          <Button size="l" look="primary" disabled={!typed || error !== ''} onClick={() => onSave(picked)}>
            选择
          </Button>
        </>
      }
    >
      <form
        className="line pathbar"
        onSubmit={(event) => {
          event.preventDefault()
          if (typed && !isReading) folder.list(typed)
        }}
      >
        <input
          className="field field--l mono"
          aria-label="目标目录"
          placeholder="/ 目标目录"
          spellCheck={false}
          value={path}
          onChange={(event) => folder.change({ path: event.target.value, selectedFile: '', selectedFolder: '' })}
        />
        <IconButton
          icon="arrow-up"
          label="上一级目录"
          disabled={isReading || !typed || typed === '/'}
          onClick={() => folder.list(remoteParentDir(typed))}
        />
        <IconButton
          icon="folder-plus"
          label="新建文件夹"
          on={isNaming}
          disabled={isReading || !typed}
          onClick={() => setIsNaming(!isNaming)}
        />
        <IconButton
          icon="home"
          label="回到服务器主目录"
          title={home || '回到服务器主目录'}
          disabled={isReading}
          onClick={() => folder.list(home || '~')}
        />
        <Button
          className="btn--icon mono"
          aria-label="根目录"
          title="根目录（cd /）"
          disabled={isReading || typed === '/'}
          onClick={() => folder.list('/')}
        >
          /
        </Button>
        <IconButton
          icon="refresh"
          label="重新读取当前目录"
          disabled={isReading || !typed}
          onClick={() => folder.list(typed)}
        />
      </form>
      {isNaming ? <NewFolder folder={folder} onDone={() => setIsNaming(false)} /> : null}
      <div className="entries scroll" aria-busy={isReading}>
        {isReading ? <Spinner label={`正在连接 ${server.user}@${server.host} 读取目录…`} /> : null}
        {error ? (
          <div className="entries__error" role="alert">
            <span>{error}</span>
            <Button size="s" icon="refresh" onClick={() => folder.list(typed || undefined)}>
              重试
            </Button>
          </div>
        ) : null}
        {folder.entries ? <Entries folder={folder} /> : null}
      </div>
      <p className="hint cut" aria-live="polite">
        {picked && !error ? (
          <>
            将填入：<span className="mono">{picked}</span>
            {selectedFile ? '（文件）' : '（目录）'}
          </>
        ) : (
          '浏览服务器目录后点「选择」，或在上面的路径栏直接输入路径回车'
        )}
      </p>
    </Dialog>
  )
}

function Entries({ folder }: { readonly folder: RemoteBrowser }) {
  const { listed: path, entries = [], selectedFile, selectedFolder } = folder
  const parent = remoteParentDir(path)
  const list = useRef<HTMLUListElement>(null)
  // whoever entered this folder by a row of the one before goes on here
  useLayoutEffect(() => {
    const first = list.current?.querySelector<HTMLElement>('.entry__name')
    if (first && document.activeElement === document.body) passFocus(first)
  }, [])
  const choose = useStableCallback((name: string, isFolder: boolean) =>
    folder.change({
      path,
      selectedFolder: isFolder ? joinRemotePath(path, name) : '',
      selectedFile: isFolder ? '' : name,
    }),
  )
  const enter = useStableCallback((name: string) => folder.list(name === '..' ? parent : joinRemotePath(path, name)))

  /** The rows go by arrow keys, into a folder by the right one and out of it by the left one. */
  function onKeyDown(event: KeyboardEvent<HTMLUListElement>) {
    if (event.key === 'ArrowLeft' && path !== '/') folder.list(parent)
    else if (event.key === 'ArrowRight' && event.target instanceof HTMLElement && event.target.dataset.folder) {
      enter(event.target.dataset.folder)
    } else moveFocus(event, event.currentTarget)
  }

  return (
    <ul ref={list} aria-label={path} onKeyDown={onKeyDown}>
      {path === '/' ? null : (
        <li className="entry" data-selected={selectedFolder === parent || undefined}>
          <IconButton
            className="entry__up"
            size="s"
            icon="arrow-up"
            label="返回上一级"
            tabIndex={-1}
            onClick={() => folder.list(parent)}
          />
          <button
            type="button"
            className="entry__name mono cut grow"
            title="点向上箭头直接上一级；单击 .. 选中，双击进入"
            data-folder=".."
            onClick={() => folder.change({ path, selectedFolder: parent, selectedFile: '' })}
            onDoubleClick={() => folder.list(parent)}
          >
            ..
          </button>
          <Enter label="进入上一级" onEnter={() => folder.list(parent)} />
        </li>
      )}
      {entries.length === 0 ? <li className="hint entries__none">（空目录）</li> : null}
      {entries.map(({ name, dir }) => (
        <EntryRow
          key={name}
          name={name}
          isFolder={dir}
          isSelected={dir ? selectedFolder === joinRemotePath(path, name) : selectedFile === name}
          onChoose={choose}
          onEnter={enter}
        />
      ))}
      {entries.length >= MANY_ENTRIES ? (
        <li className="hint entries__none">内容太多，只列出了前面的部分——可以在上面的路径栏直接输入路径</li>
      ) : null}
    </ul>
  )
}

interface EntryRowProps {
  readonly name: string
  readonly isFolder: boolean
  readonly isSelected: boolean
  readonly onChoose: (name: string, isFolder: boolean) => void
  readonly onEnter: (name: string) => void
}

/** A folder may have thousands of entries, and a choice changes two. */
const EntryRow = memo(function EntryRow({ name, isFolder, isSelected, onChoose, onEnter }: EntryRowProps) {
  return (
    <li className="entry" data-selected={isSelected || undefined}>
      <Icon name={isFolder ? 'folder' : 'file'} />
      <button
        type="button"
        className="entry__name mono cut grow"
        title={isFolder ? '单击选中该目录，双击或点右侧箭头进入' : '单击选中该文件'}
        aria-pressed={isSelected}
        data-folder={isFolder ? name : undefined}
        onClick={() => onChoose(name, isFolder)}
        onDoubleClick={() => {
          if (isFolder) onEnter(name)
        }}
      >
        {name}
      </button>
      {isFolder ? <Enter label={`进入 ${name}/`} onEnter={() => onEnter(name)} /> : null}
    </li>
  )
})

/** For the mouse; the keyboard has the right arrow key. */
function Enter({ label, onEnter }: { readonly label: string; readonly onEnter: () => void }) {
  return (
    <IconButton className="entry__enter" size="s" icon="chevron-right" label={label} tabIndex={-1} onClick={onEnter} />
  )
}

function NewFolder({ folder, onDone }: { readonly folder: RemoteBrowser; readonly onDone: () => void }) {
  const [name, setName] = useState('')
  const [error, setError] = useState('')
  const [isMaking, setIsMaking] = useState(false)
  const field = useRef<HTMLInputElement>(null)
  useEscape(true, onDone)
  useFocusReturn(true)
  useLayoutEffect(() => field.current?.focus(), [])

  async function make() {
    if (!name.trim() || isMaking) return
    setIsMaking(true)
    setError('')
    const failure = await folder.makeFolder(name)
    setIsMaking(false)
    if (failure) setError(failure)
    else onDone()
  }

  return (
    <form
      className="pathbar__new"
      onSubmit={(event) => {
        event.preventDefault()
        void make()
      }}
    >
      <div className="line">
        <input
          className="field"
          ref={field}
          aria-label="新文件夹的名称"
          placeholder={`在 ${folder.path || '主目录'} 下新建文件夹`}
          value={name}
          onChange={(event) => {
            setName(event.target.value)
            setError('')
          }}
        />
        <Button type="submit" busy={isMaking} disabled={!name.trim()}>
          创建
        </Button>
        <Button look="quiet" onClick={onDone}>
          取消
        </Button>
      </div>
      {error ? (
        <p className="hint hint--bad" role="alert">
          {error}
        </p>
      ) : null}
    </form>
  )
}
