import type { CliRuntime, CliRuntimesAnswer } from '@kelvaron/shared'
import { Fragment, type ReactNode } from 'react'
import { Button } from '../widgets/Button.tsx'
import { CopyButton } from '../widgets/CopyButton.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { labelOf } from './provider-rules.ts'
import type { Providers } from './use-providers.ts'

/** Where Node.js is found while nobody could say which file it is. */
const NODE_DOWNLOAD_PAGE = 'https://nodejs.org/zh-cn/download'
const NEEDS_NODE = '需要先安装 Node.js（见上方）'

interface ToolInstallHelpProps {
  readonly providers: Providers
  readonly runtimes: CliRuntimesAnswer
  /** The program of the agent whose entries are shown. */
  readonly runtime: CliRuntime | undefined
}

/** What is missing on this machine before an entry can be of use, and how to get it. */
export function ToolInstallHelp({ providers, runtimes, runtime }: ToolInstallHelpProps) {
  return (
    <>
      {runtimes.npmAvailable ? null : <NodeSetup providers={providers} runtimes={runtimes} />}
      {runtime && !runtime.installed ? (
        <AgentSetup providers={providers} runtime={runtime} hasNpm={runtimes.npmAvailable} />
      ) : null}
    </>
  )
}

function NodeSetup({ providers, runtimes }: Omit<ToolInstallHelpProps, 'runtime'>) {
  const { state, programs } = providers
  const { url, source, version, mirrorUrl, mirrorVersion } = runtimes.nodeDownload ?? { url: NODE_DOWNLOAD_PAGE }
  return (
    <Setup
      title="当前环境没有检测到 Node.js（npm）"
      next="装好 Node.js（自带 npm）后重新检测，再往下装 AI CLI。"
      providers={providers}
    >
      {mirrorUrl ? (
        <div>
          <p className="label">
            Pelora下载{' '}
            <small>
              （国内高速，推荐{mirrorVersion ? ` · ${mirrorVersion}` : ''}；与官方同一安装包，SHA-256 已核对）
            </small>
          </p>
          <Command text={mirrorUrl} />
          <div className="line">
            <Button
              look="primary"
              icon="download"
              disabled={state.busy}
              onClick={() => void programs.downloadNode(true)}
            >
              Pelora高速下载
            </Button>
          </div>
        </div>
      ) : null}
      <div>
        <p className="label">
          官方下载{source === 'lts-installer' ? `（LTS${version ? ` ${version}` : ''}）` : '（官网下载页）'}
        </p>
        <Command text={url} />
        <div className="line">
          <Button
            look={mirrorUrl ? 'default' : 'primary'}
            icon="download"
            disabled={state.busy}
            onClick={() => void programs.downloadNode(false)}
          >
            官方下载
          </Button>
        </div>
      </div>
    </Setup>
  )
}

interface AgentSetupProps {
  readonly providers: Providers
  readonly runtime: CliRuntime
  readonly hasNpm: boolean
}

function AgentSetup({ providers, runtime, hasNpm }: AgentSetupProps) {
  const { state, programs } = providers
  const install = { icon: 'terminal', disabled: state.busy || !hasNpm } as const
  return (
    <Setup
      title={`当前环境没有检测到 ${labelOf(runtime.cli)} 的 AI CLI`}
      next={hasNpm ? '' : `${NEEDS_NODE}——AI CLI 都是 npm 包，没有 npm 装不了。`}
      providers={providers}
    >
      <div>
        <p className="label">安装命令行</p>
        <Command text={runtime.installCommand} />
        <div className="line" title={hasNpm ? undefined : NEEDS_NODE}>
          <Button look={hasNpm ? 'primary' : 'default'} {...install} onClick={() => void programs.install(runtime)}>
            直接安装
          </Button>
        </div>
      </div>
      {runtime.mirrorInstallCommand ? (
        <div>
          <p className="label">
            国内镜像 <small>（国内网络装不动时用）</small>
          </p>
          <Command text={runtime.mirrorInstallCommand} />
          <div className="line">
            <span title={hasNpm ? undefined : NEEDS_NODE}>
              <Button {...install} onClick={() => void programs.installFromMirror(runtime)}>
                用国内镜像安装
              </Button>
            </span>
            <Button
              look="quiet"
              disabled={state.busy}
              title="把 npm 全局源换成国内镜像（影响后续所有 npm 安装）。改回来：npm config delete registry"
              onClick={() => void programs.installMirror(runtime)}
            >
              配置全局镜像源
            </Button>
          </div>
        </div>
      ) : null}
    </Setup>
  )
}

interface SetupProps {
  readonly title: string
  readonly next: string
  readonly providers: Providers
  readonly children: ReactNode
}

function Setup({ title, next, providers, children }: SetupProps) {
  const { state, programs } = providers
  return (
    <section className="card setup">
      <h2>
        <Icon name="alert" />
        {title}
      </h2>
      <div className="setup__ways">{children}</div>
      <div className="line setup__next">
        <p className="hint grow">{next}</p>
        <Button
          icon="refresh"
          busy={state.isDetecting}
          disabled={state.busy}
          onClick={() => void programs.detectAgain()}
        >
          已经安装，重新检测
        </Button>
      </div>
    </section>
  )
}

function Command({ text }: { readonly text: string }) {
  return (
    <div className="command">
      <code>
        {text.split(' ').map((word, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a word may stand here twice, and none ever moves
          <Fragment key={at}>
            {at > 0 ? ' ' : null}
            <span>{word}</span>
          </Fragment>
        ))}
      </code>
      <CopyButton plain textOf={() => text} />
    </div>
  )
}
