import './deploy.css'
import { type DeployServer, type DeployTarget, type DeployVersion, homeOf } from '@kelvaron/shared'
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react'
import { onBridgeEvent } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Button } from '../widgets/Button.tsx'
import { Empty } from '../widgets/Feedback.tsx'
import { TitlebarTools, type ViewProps } from '../widgets/FrameView.tsx'
import { useFocusReturn } from '../widgets/layers.ts'
import { DeployDialog, type DeployPrompt } from './DeployDialogs.tsx'
import { DeployRunCard } from './DeployRunCard.tsx'
import { DeployCenter } from './deploy-center.ts'
import { exportTargetFile, importTargetFile } from './deploy-files.ts'
import { DeployRuns } from './deploy-runs.ts'
import { hostLabel } from './deploy-words.ts'
import { HeroCard } from './HeroCard.tsx'
import { comparesWithHome, planPublish } from './publish-plan.ts'
import { QuestionCard } from './QuestionCard.tsx'
import { changeRun, isRunning, questionFor, toggleLog } from './run-views.ts'
import { ServerManager } from './ServerManager.tsx'
import { keepCorrections } from './saved-target.ts'
import { TargetEditorFlow } from './TargetEditorFlow.tsx'
import { TargetList } from './TargetList.tsx'
import { groupNames } from './target-groups.ts'
import { VersionList } from './VersionList.tsx'
import { lacksFiles, previousVersion, restoresOf, versionsOf, whyNoWayBack } from './version-history.ts'

interface EditedTarget {
  /** Missing for a new one. */
  readonly target: DeployTarget | undefined
  /** It was just read from a file. */
  readonly seeded: boolean
}

/** Nobody looks: runs go on, and nothing is drawn. */
const unwatched = () => () => {}

/** Stays for the life of the page, since runs go on and questions come while the user is elsewhere. */
export function DeployPanel({ active }: Pick<ViewProps, 'active'>) {
  const [{ center, runs }] = useState(() => {
    const made = new DeployCenter()
    return { center: made, runs: new DeployRuns(made) }
  })
  const state = useSyncExternalStore(active ? center.subscribe : unwatched, center.state)
  useEffect(() => {
    const unfollow = onBridgeEvent('onDeployProgress', runs.follow)
    void center.start().then(() => runs.catchUp())
    return () => {
      unfollow()
      center.dispose()
    }
  }, [center, runs])

  const { servers, targets, versions, selectedId, views } = state
  const [edited, setEdited] = useState<EditedTarget>()
  const [editorServerId, setEditorServerId] = useState('')
  /** Over the editor: the logins, or the form for a new one. */
  const [managed, setManaged] = useState<'servers' | 'new server'>()
  useFocusReturn(edited !== undefined)
  useFocusReturn(managed !== undefined)
  const [prompt, setPrompt] = useState<DeployPrompt>()

  const selected = targets.find(({ id }) => id === selectedId)
  const run = views.runs.get(selectedId)
  const question = questionFor(views, selectedId)
  const history = useMemo(() => versionsOf(versions, selectedId), [versions, selectedId])
  const before = useMemo(() => previousVersion(versions, selectedId), [versions, selectedId])
  const noWayBack = useMemo(() => whyNoWayBack(versions, selectedId), [versions, selectedId])
  const currentVersions = useMemo(() => newestOfEach(versions), [versions])

  /** Without a server the user chooses one: what was meant for a deleted server must not run on another. */
  function edit(target: DeployTarget | undefined, serverId = '', seeded = false) {
    setEditorServerId(serverId)
    setEdited({ target, seeded })
  }

  function takeServer({ id }: DeployServer) {
    setEditorServerId(id)
    setManaged(undefined)
  }

  async function importFile() {
    const imported = await importTargetFile(center.state().servers)
    if (!imported) return
    if (imported.serverToCreate) center.saveServer(imported.serverToCreate)
    edit(imported.target, imported.serverId, true)
  }

  /** Whether all is copied before may depend on where the home folder of the login is: the question says it once it is known. */
  function askToPublish(target: DeployTarget) {
    const server = center.serverOf(target)
    if (server && !server.lastTest?.home && comparesWithHome(target)) void center.testServer(server)
    setPrompt({ kind: 'publish', target })
  }

  const select = useStableCallback(({ id }: DeployTarget) => {
    center.change({ selectedId: id })
    center.changeViews((now) => changeRun(now, id, (its) => ({ isOpen: isRunning(its) })))
  })
  /** One press from the list, unless something is lost by it. */
  const publish = useStableCallback((target: DeployTarget) => {
    const { isCopied, isMoved } = planPublish(target, homeOf(center.serverOf(target)))
    // a service would start without what it has written
    const losesData = isMoved && target.steps.some(({ kind, commands }) => kind === 'restart' && commands.length > 0)
    if (target.draft || (isCopied && !losesData)) void runs.publish(target)
    else askToPublish(target)
  })
  const exportTarget = useStableCallback(async (target: DeployTarget) => {
    const result = await exportTargetFile(target, center.serverOf(target))
    if (result) setPrompt({ kind: 'exported', result })
  })
  const askToDelete = useStableCallback((target: DeployTarget) => setPrompt({ kind: 'delete', target }))
  const hideDetails = useStableCallback(() => center.change({ areDetailsShown: false }))
  const askToRollBack = useStableCallback((version: DeployVersion | undefined) => {
    if (!selected || !version) return
    setPrompt({
      kind: 'rollback',
      target: selected,
      version,
      restores: restoresOf(versions, version),
      lacksFiles: lacksFiles(versions, version),
    })
  })

  function confirm() {
    setPrompt(undefined)
    if (prompt?.kind === 'publish') void runs.publish(prompt.target)
    if (prompt?.kind === 'restart') void runs.restart(prompt.target)
    if (prompt?.kind === 'rollback') void runs.rollback(prompt.target, prompt.version)
    if (prompt?.kind === 'delete') center.deleteTarget(prompt.target)
  }

  const activityOf = (targetId: string) => {
    if (views.questions.some((asked) => asked.targetId === targetId)) return 'waiting'
    return isRunning(views.runs.get(targetId)) ? 'running' : undefined
  }

  return (
    <>
      {edited ? null : (
        <TitlebarTools>
          <span className="grow" />
          <Button
            look="quiet"
            icon="download"
            fold
            title="导入同事分享的发布配置（复用服务器与步骤；本地目录/构建命令按你的机器重新选）"
            onClick={() => void importFile()}
          >
            导入配置
          </Button>
          <Button
            look={targets.length === 0 ? 'primary' : 'default'}
            icon="plus"
            onClick={() => edit(undefined, servers[0]?.id)}
          >
            新建配置
          </Button>
        </TitlebarTools>
      )}
      {edited ? (
        <div className="deploy__page" hidden={managed !== undefined}>
          <TargetEditorFlow
            key={edited.target?.id ?? 'new'}
            target={edited.target}
            seeded={edited.seeded}
            servers={servers}
            groupOptions={groupNames(targets)}
            serverId={editorServerId}
            onServerIdChange={setEditorServerId}
            onManageServers={() => setManaged('servers')}
            onNewServer={() => setManaged('new server')}
            onServerUpdate={center.saveServer}
            onCancel={() => setEdited(undefined)}
            onSave={(target) => {
              center.saveTarget(keepCorrections(target, edited.target, center.target(target.id)))
              setEdited(undefined)
            }}
          />
        </div>
      ) : (
        <div className="sheet deploy">
          <TargetList
            targets={targets}
            servers={servers}
            currentVersions={currentVersions}
            selectedId={selectedId}
            activityOf={activityOf}
            onSelect={select}
            onPublish={publish}
            onExport={exportTarget}
            onDelete={askToDelete}
          />
          {selected ? (
            <div className="deploy__main scroll">
              <HeroCard
                target={selected}
                server={center.serverOf(selected)}
                version={history[0]}
                run={run}
                isOpen={state.areDetailsShown}
                onToggle={() => center.change({ areDetailsShown: !state.areDetailsShown })}
                onPublish={() => askToPublish(selected)}
                onRestart={() => setPrompt({ kind: 'restart', target: selected })}
                noWayBack={noWayBack}
                onRollback={() => askToRollBack(before)}
                onStop={() => runs.stop(selected.id)}
                onEdit={() => edit(selected, selected.serverId)}
              />
              {run ? (
                <DeployRunCard
                  run={run}
                  isWaiting={question?.targetId === selectedId}
                  active={active}
                  onToggle={() =>
                    center.changeViews((now) => changeRun(now, selectedId, ({ isOpen }) => ({ isOpen: !isOpen })))
                  }
                  onToggleLog={(key) =>
                    center.changeViews((now) => changeRun(now, selectedId, (its) => toggleLog(its, key)))
                  }
                  onPutBack={history[0]?.ok || noWayBack ? undefined : () => askToRollBack(before)}
                />
              ) : null}
              {question ? (
                <QuestionCard
                  key={`${selectedId} ${question.qid}`}
                  question={question}
                  from={describeRun(center.target(question.targetId), servers)}
                  kind={views.runs.get(question.targetId)?.kind ?? 'publish'}
                  onVisit={
                    question.targetId === selectedId
                      ? undefined
                      : () => center.change({ selectedId: question.targetId })
                  }
                  active={active}
                  onText={(answer) => runs.type(question.qid, answer)}
                  onAnswer={(action) => runs.answer(question, action)}
                />
              ) : null}
              <VersionList
                key={selectedId}
                versions={history}
                isRunning={isRunning(run)}
                onOpen={hideDetails}
                onRollback={askToRollBack}
              />
            </div>
          ) : (
            <div className="deploy__main deploy__main--none">
              <Empty icon="deploy" title="选择左侧配置，或新建一个">
                <span>
                  按你排好的步骤备份、上传、重启并检查服务，
                  <br />
                  全程有记录；有备份的版本可以一键回滚。
                </span>
              </Empty>
            </div>
          )}
        </div>
      )}
      {managed ? (
        <ServerManager
          servers={servers}
          activeId={editorServerId}
          isNew={managed === 'new server'}
          onSelect={takeServer}
          onSave={(server) => {
            center.saveServer(server)
            if (!servers.some(({ id }) => id === editorServerId)) takeServer(server)
          }}
          onDelete={center.deleteServer}
          onTest={center.testServer}
          onBack={() => setManaged(undefined)}
        />
      ) : null}
      {prompt ? (
        <DeployDialog prompt={prompt} servers={servers} onConfirm={confirm} onClose={() => setPrompt(undefined)} />
      ) : null}
    </>
  )
}

function newestOfEach(versions: readonly DeployVersion[]): ReadonlyMap<string, DeployVersion> {
  const newest = new Map<string, DeployVersion>()
  for (const version of versions) {
    const known = newest.get(version.targetId)
    if (!known || known.at < version.at) newest.set(version.targetId, version)
  }
  return newest
}

function describeRun(target: DeployTarget | undefined, servers: readonly DeployServer[]): string {
  if (!target) return ''
  return `${target.name} · ${hostLabel(servers.find(({ id }) => id === target.serverId))}`
}
