import type { DeployServer, RemoteDirListing } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { askBridge } from '../base/bridge.ts'
import { joinRemotePath, lastPart, remoteParentDir } from './remote-path.ts'

type RemoteEntry = NonNullable<RemoteDirListing['entries']>[number]

interface RemoteFolder {
  /** The path bar: the listed folder, or what the user is typing. */
  readonly path: string
  /** Empty until the server has told it. */
  readonly home: string
  /** Missing while a folder is read. */
  readonly entries: readonly RemoteEntry[] | undefined
  /** The folder that the entries are in, whatever is being typed above them. */
  readonly listed: string
  readonly error: string
  /** At most one of them is chosen. */
  readonly selectedFile: string
  readonly selectedFolder: string
}

export interface RemoteBrowser extends RemoteFolder {
  readonly isReading: boolean
  /** Without a path: the home folder. */
  readonly list: (path?: string) => void
  readonly change: (fields: Partial<RemoteFolder>) => void
  /** Answers why it could not be made; empty when it was. */
  readonly makeFolder: (name: string) => Promise<string>
}

/** Shows one folder of a server at a time. Only the answer to the latest request counts. */
export function useRemoteFolder(server: DeployServer, initialPath: string): RemoteBrowser {
  const [folder, setFolder] = useState<RemoteFolder>({
    path: initialPath.trim(),
    home: '',
    entries: undefined,
    listed: '',
    error: '',
    selectedFile: '',
    selectedFolder: '',
  })
  const turn = useRef(0)
  const change = (fields: Partial<RemoteFolder>) => setFolder((now) => ({ ...now, ...fields }))

  async function list(path = '', selectedFile = '', isFirst = false): Promise<void> {
    turn.current += 1
    const own = turn.current
    // whoever takes the folder before it is read gets this one, and not the one before
    change({ ...(path && { path }), error: '', entries: undefined, selectedFile, selectedFolder: '' })
    const { answer, failure } = await askBridge('deploySshListDir', { server, ...(path && { path }) })
    if (own !== turn.current) return
    if (answer?.ok) {
      change({
        path: answer.path || path,
        listed: answer.path || path,
        entries: answer.entries ?? [],
        ...(answer.home && { home: answer.home }),
      })
      return
    }
    const error = answer?.error || failure || '读取目录失败'
    const parent = remoteParentDir(path)
    const name = lastPart(path)
    // it may be a file, or a folder still to be made
    if (isFirst && path && parent !== path && name && error.includes('目录不存在')) await list(parent, name)
    else change({ error })
  }

  async function makeFolder(typed: string): Promise<string> {
    const name = typed.trim()
    if (name.includes('/') || name === '.' || name === '..') return '名称不能包含斜杠'
    const path = folder.path.trim()
    const { answer, failure } = await askBridge('deploySshMkdir', { server, ...(path && { path }), name })
    if (!answer?.ok) return answer?.error || failure || '新建文件夹失败'
    void list(joinRemotePath(path || '~', name))
    return ''
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the dialog is made anew for another folder
  useEffect(() => {
    void list(initialPath.trim(), '', true)
    return () => {
      turn.current += 1
    }
  }, [])

  return {
    ...folder,
    isReading: !folder.entries && !folder.error,
    list: (path) => void list(path),
    change,
    makeFolder,
  }
}
