/*
 * Runs the editor for one deployment configuration, from opening the form to handing a finished
 * target to the parent. The form is a single immutable state object that cards, drag and drop,
 * suggestions and late answers change through functions on its newest value. Server, bound build,
 * profile and deployment folder are derived from it and from the props on each render. The cards
 * stay inert until a server is chosen; checking, saving and leaving then each apply their own
 * rules. Pickers and rehearsals open through one overlay state, and a coaching overlay hides the
 * editor without unmounting it.
 */
import './target-editor.css'
import { type DeployServer, type DeployTarget, homeOf } from '@kelvaron/shared'
import { useEffect, useMemo, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { Button } from '../widgets/Button.tsx'
import { ConfirmDialog } from '../widgets/Dialog.tsx'
import { EditorHead } from '../widgets/EditorHead.tsx'
import { Notice } from '../widgets/Feedback.tsx'
import { useLeaving } from '../widgets/Leaving.tsx'
import { useItemDrag } from '../widgets/use-item-drag.ts'
import { BuildFields } from './BuildFields.tsx'
import { CardFrame } from './CardFrame.tsx'
import { CheckResults } from './CheckResults.tsx'
import { formatDeployTime } from './deploy-words.ts'
import { EditorBasics } from './EditorBasics.tsx'
import { STEP_ICONS } from './EditorBlocks.tsx'
import { EditorOverlays, type Overlay } from './EditorOverlays.tsx'
import { FlowStrip } from './FlowStrip.tsx'
import { buildReviewPlanText } from './review-plan-text.ts'
import { type CardTools, StepFields } from './StepFields.tsx'
import { savedTarget } from './saved-target.ts'
import { describeBuild, describeStep } from './step-words.ts'
import { runStructuralCheck } from './target-check.ts'
import {
  applySuggestion,
  boundBuild,
  changeBuild,
  changeParams,
  changeSource,
  changeStep,
  DEPLOY_SOURCE_TABS,
  deriveDeployDir,
  type EditorForm,
  formKey,
  isCardFilled,
  isStepComplete,
  openEditorForm,
  removeCard,
} from './target-editor-state.ts'
import { flowItems, moveCard } from './target-flow.ts'
import { usePlanReview } from './use-plan-review.ts'
import { useProjectProfiles } from './use-project-profiles.ts'
import { useRestartSuggestion } from './use-restart-suggestion.ts'

interface TargetEditorFlowProps {
  /** Missing for a new configuration. */
  readonly target: DeployTarget | undefined
  /** It was just read from a file. */
  readonly seeded: boolean
  readonly servers: readonly DeployServer[]
  readonly groupOptions: readonly string[]
  /**
   * Held by the parent and not part of the form, so each test for unsaved work has to compare it
   * separately.
   */
  readonly serverId: string
  readonly onServerIdChange: (serverId: string) => void
  readonly onManageServers: () => void
  readonly onNewServer: () => void
  readonly onServerUpdate: (server: DeployServer) => void
  readonly onSave: (target: DeployTarget) => void
  readonly onCancel: () => void
}

/** Builds one deployment configuration. Nothing is kept before it is saved. */
export function TargetEditorFlow(props: TargetEditorFlowProps) {
  const { target, seeded, servers, groupOptions, serverId, onServerIdChange, onServerUpdate, onCancel } = props
  // The form as it was at the start, kept to tell whether anything changed. A later change of the
  // target prop doesn't reopen the form.
  const [opened] = useState(() => openEditorForm(target))
  const [form, setForm] = useState(opened)
  // The card whose removal awaits confirmation. Its name is kept with it for the question.
  const [dropped, setDropped] = useState<{ readonly id: string; readonly name: string }>()
  const [overlay, setOverlay] = useState<Overlay>()
  const body = useRef<HTMLDivElement>(null)
  const flowbar = useRef<HTMLDivElement>(null)
  // it grows with its cards and lies over what is scrolled to
  useEffect(() => {
    const bar = flowbar.current
    if (!bar) return
    const observer = new ResizeObserver(() => {
      // Sets the height as a CSS variable on the scrolling body without another render. The
      // observer also reports once when it starts, so the variable is there before the first
      // resize.
      body.current?.style.setProperty('--flowbar', `${bar.offsetHeight}px`)
    })
    observer.observe(bar)
    return () => observer.disconnect()
  }, [])

  // A profile arrives some time after its folder was entered. The command is therefore filled into
  // the form as it is by then, and only where it's still blank.
  const profiles = useProjectProfiles(form.builds, (id, { buildCmd }) =>
    setForm((now) => fillBuildCommand(now, id, buildCmd)),
  )
  const review = usePlanReview()
  // Undefined while nothing is chosen, and also when the id isn't in the list any more. Both cases
  // make the cards inert and rule out a formal save.
  const server = servers.find(({ id }) => id === serverId)
  // The build that the upload card uses. Its profile and folder stand for the whole project below,
  // even if there are more builds.
  const build = boundBuild(form)
  const profile = build && profiles.get(build.id)
  const deployDir = deriveDeployDir(form, profile, target?.remoteDir)
  // The answer comes later than the question. The step passed in is the one asked about, so its
  // command text tells whether the card has been edited since.
  const suggestion = useRestartSuggestion(server, ({ id, params }, cmdsText) => {
    const card = form.steps.find((step) => step.id === id)
    // If the question was asked with "sh a.sh" and the card now says "sh b.sh", the answer is
    // turned down with false and the user's text stays.
    if (card && card.params?.cmdsText !== params?.cmdsText) return false
    setForm((now) => changeParams(now, id, { cmdsText }))
    return true
  })
  // The cards in the order in which they are shown and dragged, builds and steps together. An item
  // carries either a build or a step, which decides the fields it gets.
  const items = useMemo(() => flowItems(form), [form])
  const drag = useItemDrag(
    items.map(({ id }) => id),
    (id, drop) => setForm((now) => moveCard(now, id, drop)),
  )

  // what was just read from a file was never stored here, nor published
  const isFormal = target !== undefined && !target.draft && !seeded
  const isNamed = form.name.trim() !== ''
  // A draft needs a name; a formal configuration needs a name and a known server.
  const canSave = isNamed && server !== undefined

  // Tests the rule again even though the buttons are disabled by it, because the question on
  // leaving saves through here too.
  function save(isDraft: boolean) {
    if (isDraft ? !isNamed : !canSave) return
    props.onSave(savedTarget(form, { edited: target, serverId, profile, isDraft }))
  }

  // A configuration read from a file counts as unsaved from the start, since closing would lose
  // it. For an existing target a changed server counts as well; for a new one the choice of a
  // server alone doesn't. A missing name is reported in any case, a missing server only for a
  // formal configuration, as others can be kept as a draft.
  const { leave, question } = useLeaving({
    hasUnsavedWork: () =>
      seeded || formKey(form) !== formKey(opened) || (target !== undefined && serverId !== target.serverId),
    ...(!canSave && !isFormal && { note: '不保存就离开，刚才填写的内容会丢失。还没有选服务器，保存会先存成草稿。' }),
    missing: [...(isNamed ? [] : ['名称']), ...(isFormal && !server ? ['服务器'] : [])],
    // Saves formally if possible and otherwise as a draft: a new configuration with a name but no
    // server gives save(true).
    onSave: () => save(!canSave),
    onLeave: onCancel,
  })

  // Does the structural check first, then passes its findings to the review together with a plan
  // in words. The mark that the form was verified is withdrawn at the start and given again only
  // at the end.
  async function check() {
    // This very object serves as proof later on. A change to the form makes a new object, so the
    // comparison with now fails and an answer about the older content can't mark the newer one as
    // verified.
    const checked = { ...form, verifiedAt: undefined }
    setForm(checked)
    // If the state has no profile for this folder yet, it's asked for directly and awaited. With
    // no folder there's nothing to ask, and the check runs without a profile.
    const dir = build?.dir.trim()
    // it may have been typed a moment ago
    const known = profile ?? (dir ? await callBridge('deployProjectProfile', dir) : undefined)
    // Works on the form from when the button was pressed, as does the plan text, so both describe
    // the same content even if the user goes on typing.
    const found = runStructuralCheck(form, { profile: known, remoteDir: target?.remoteDir, home: homeOf(server) })
    // Optional values are spread in only when they are filled, so an empty folder or command is
    // left out and isn't sent as an empty string.
    const isShown = await review.run(found, {
      plan: buildReviewPlanText(form, { server, profile: known, deployDir, isProven: isFormal }),
      ...(dir && { projectDir: dir }),
      ...(build?.cmd.trim() && { buildCmd: build.cmd.trim() }),
      ...(server && { server }),
      ...(deployDir && { dir: deployDir }),
      trusted: isFormal,
    })
    // The mark rests on the structural findings: a single one with the tone 'bad' withholds it,
    // while milder ones don't. Without a shown result there is no mark either.
    if (!isShown || found.some(({ tone }) => tone === 'bad')) return
    // what was changed meanwhile hasn't been checked
    setForm((now) => (now === checked ? { ...now, verifiedAt: Date.now() } : now))
  }

  // Made anew on each render, so the cards get the current form and server.
  const tools: CardTools = {
    form,
    change: setForm,
    server,
    deployDir,
    // The overlay holds the step's id and not the step, so what it shows is looked up in the form
    // and stays current.
    pickFolder: (stepId, field) => setOverlay({ kind: 'folder', stepId, field }),
    rehearse: (stepId) => setOverlay({ kind: 'rehearsal', stepId }),
    rehearseUpload: (stepId) => setOverlay({ kind: 'upload', stepId }),
    suggestion,
  }
  // Finds the card in the DOM by its data-card attribute. CSS.escape keeps an id with quotes or
  // backslashes from breaking the selector, and a card that isn't there is passed over in silence.
  const openCard = useStableCallback((id: string) => {
    const card = body.current?.querySelector<HTMLElement>(`[data-card="${CSS.escape(id)}"]`)
    card?.scrollIntoView({ behavior: 'smooth', block: 'start' })
    // Focusing would normally jump to the field at once and cut the smooth scrolling short, hence
    // preventScroll.
    card?.querySelector<HTMLElement>('.form__pair :is(input, textarea, .select)')?.focus({ preventScroll: true })
  })
  const firstCard = items[0]?.id
  const hasServer = server !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a server that was just made leads on
  useEffect(() => {
    // Leads on only if nothing has the focus, so that a user who is in a field or on a button
    // isn't pulled away. By the time the effect runs, the cards are no longer inert and can take
    // the focus.
    if (!hasServer || !firstCard || document.activeElement !== document.body) return
    // With a name given, the first card is next; otherwise the name still has to be filled in.
    if (isNamed) openCard(firstCard)
    else body.current?.querySelector<HTMLElement>('[name="name"]')?.focus()
  }, [hasServer])
  const remove = (id: string) => setForm((now) => removeCard(now, id))
  // Only a card with content asks before it goes; an untouched one is removed at once, as there is
  // nothing to lose.
  const askToRemove = (id: string) => {
    const item = items.find((other) => other.id === id)
    if (isCardFilled(form, id)) setDropped({ id, name: (item?.build ?? item?.step)?.name || '本地编译' })
    else remove(id)
  }
  const rename = (id: string, name: string) => setForm((now) => changeStep(now, id, (step) => ({ ...step, name })))
  // Looked up by id on every render. If the step is gone, this is undefined and the editor isn't
  // hidden for it.
  const rehearsed = overlay?.kind === 'rehearsal' ? form.steps.find(({ id }) => id === overlay.stepId) : undefined
  // The editor is hidden and not unmounted while coaching, so its fields, cards and effects live
  // on underneath. Without a server there is no terminal to coach in, and the editor stays
  // visible.
  const isCoaching = server !== undefined && (rehearsed !== undefined || overlay?.kind === 'upload')

  return (
    <>
      <div className="sheet editor editor--wide" hidden={isCoaching}>
        <EditorHead
          title={seeded ? '导入发布配置' : target ? '编辑发布配置' : '新建发布配置'}
          backTitle="返回列表"
          onBack={leave}
          marks={target?.draft ? <span className="badge badge--busy">草稿</span> : null}
        >
          <Button look="quiet" onClick={leave}>
            取消
          </Button>
          {isFormal ? null : (
            <Button
              title="填了一半先收起来（只需填名称）；草稿不可发布，之后点「保存」转正式"
              disabled={!isNamed}
              onClick={() => save(true)}
            >
              存草稿
            </Button>
          )}
          <Button
            look="primary"
            title={canSave ? '保存为正式配置（可执行发布）' : '正式保存需填齐：名称 + 服务器'}
            disabled={!canSave}
            onClick={() => save(false)}
          >
            保存
          </Button>
        </EditorHead>
        <div className="editor__body scroll" ref={body}>
          <div className="target-form">
            <EditorBasics
              form={form}
              seeded={seeded}
              servers={servers}
              serverId={serverId}
              groupOptions={groupOptions}
              isNew={!target}
              onChange={(fields) => setForm((now) => ({ ...now, ...fields }))}
              onServerIdChange={onServerIdChange}
              onManageServers={props.onManageServers}
            />
            {server ? null : (
              <Notice
                action={
                  <Button size="s" icon="plus" onClick={props.onNewServer}>
                    新建服务器
                  </Button>
                }
              >
                先选服务器，再填下面的卡片
              </Notice>
            )}
            <div className="target-form__cards" inert={!server}>
              <div className="flowbar" ref={flowbar}>
                {/* biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as one line of buttons */}
                <div className="seg" role="group" aria-label="来源">
                  {DEPLOY_SOURCE_TABS.map(({ value, label, title }) => (
                    <button
                      key={value}
                      type="button"
                      aria-pressed={value === form.source}
                      title={title}
                      onClick={() => setForm((now) => changeSource(now, value))}
                    >
                      {label}
                    </button>
                  ))}
                </div>
                <FlowStrip items={items} drag={drag} onOpen={openCard} onRemove={askToRemove} />
              </div>
              {/* biome-ignore lint/a11y/noStaticElementInteractions: a card dropped beside the others goes to the end */}
              <div
                className="target-form__list"
                onDragOver={(event) => {
                  // The browser allows a drop only where dragover is cancelled. Doing so just for
                  // the editor's own drags keeps files or text from elsewhere from being accepted
                  // here.
                  if (drag.dragged) event.preventDefault()
                }}
                onDrop={drag.drop}
              >
                {items.map(({ id, build: card, step }) =>
                  card ? (
                    <CardFrame
                      key={id}
                      id={id}
                      icon={STEP_ICONS.build}
                      name={card.name}
                      nameTitle="卡名可改"
                      onName={(name) => setForm((now) => changeBuild(now, id, { name }))}
                      gripTitle="按住拖动调整卡片位置"
                      status={card.dir.trim() ? (card.cmd.trim() ? '已设置' : '只收集现有产物') : ''}
                      isDone={card.dir.trim() !== ''}
                      words={describeBuild(card)}
                      removeTitle="移除这张卡片（不再编译）"
                      onRemove={() => askToRemove(id)}
                      drag={drag}
                    >
                      <BuildFields
                        build={card}
                        profile={profiles.get(id)}
                        onChange={(fields) => setForm((now) => changeBuild(now, id, fields))}
                      />
                    </CardFrame>
                  ) : (
                    <CardFrame
                      key={id}
                      id={id}
                      icon={STEP_ICONS[step.kind]}
                      name={step.name}
                      nameTitle="卡片名可改"
                      onName={(name) => rename(id, name)}
                      gripTitle="按住拖动调整执行顺序"
                      status={isStepComplete(step) ? '已设置' : ''}
                      isDone={isStepComplete(step)}
                      words={describeStep(step, build)}
                      action={
                        server && canRehearse(step) ? (
                          <Button
                            size="s"
                            look="quiet"
                            icon="shell"
                            title="模仿命令：打开命令行亲自执行一遍，AI 记录成这一步的命令"
                            onClick={() => tools.rehearse(id)}
                          >
                            模仿命令
                          </Button>
                        ) : undefined
                      }
                      removeTitle="删除该卡片"
                      onRemove={() => askToRemove(id)}
                      drag={drag}
                    >
                      <StepFields step={step} tools={tools} />
                    </CardFrame>
                  ),
                )}
              </div>
              <CheckResults
                review={review}
                hasUpdateCard={form.steps.some(({ kind, params }) => kind === 'update' && params)}
                onApply={(commands) => setForm((now) => applySuggestion(now, commands))}
              />
              <div className="line">
                <Button
                  size="l"
                  icon="plus"
                  title="添加步骤卡片：项目发布 7 类 + 重启服务 + 执行命令（模仿命令自由命令）"
                  onClick={() => setOverlay({ kind: 'adder' })}
                >
                  添加自定义步骤
                </Button>
                <Button
                  size="l"
                  icon="wand"
                  busy={review.isRunning}
                  title="先做结构检查，再让 AI 按这份编排模拟走一遍，不明确或有问题的列出来"
                  onClick={() => void check()}
                >
                  {review.isRunning ? 'AI 检查中…' : 'AI模拟检查'}
                </Button>
                {form.verifiedAt !== undefined ? (
                  <span className="verified" title={`结构检查通过（${formatDeployTime(form.verifiedAt)}）`}>
                    ✓ 已检验
                  </span>
                ) : null}
              </div>
            </div>
          </div>
        </div>
      </div>
      <EditorOverlays
        overlay={overlay}
        rehearsed={rehearsed}
        build={build}
        profile={profile}
        tools={tools}
        onServerUpdate={onServerUpdate}
        onClose={() => setOverlay(undefined)}
      />
      {dropped ? (
        <ConfirmDialog
          title={`删除「${dropped.name}」？`}
          confirm="删除"
          danger
          onClose={() => setDropped(undefined)}
          onConfirm={() => {
            remove(dropped.id)
            setDropped(undefined)
          }}
        >
          卡片里填好的内容会一起删除。
        </ConfirmDialog>
      ) : null}
      {question}
    </>
  )
}

/** A form says it all for the others. */
function canRehearse({ kind, params }: EditorForm['steps'][number]): boolean {
  // Update, restart and custom cards always offer it, and an upload card never does, as its fields
  // have a rehearsal of their own. For the other kinds it depends on the parameters: a health card
  // with them gives false, one without them gives true.
  return kind === 'update' || kind === 'restart' || kind === 'custom' || (kind !== 'upload' && !params)
}

/**
 * Puts the command from a project's profile into its build card, without overwriting what the user
 * has typed.
 */
function fillBuildCommand(form: EditorForm, id: string, cmd: string | undefined): EditorForm {
  // Also false if the build was removed before the profile arrived.
  const isBlank = form.builds.some((build) => build.id === id && !build.cmd.trim())
  // Returning the same object matters: React then has nothing to draw, and a check that is under
  // way still recognises its form.
  if (!cmd || !isBlank) return form
  // Sets verifiedAt back to its earlier value, whatever changeBuild makes of it, so a command
  // filled in automatically doesn't withdraw a passed check. The form is still a new object, so a
  // check under way won't mark it.
  return { ...changeBuild(form, id, { cmd }), verifiedAt: form.verifiedAt }
}
