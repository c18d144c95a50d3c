import type { DeployServer, DeployStep, ProjectProfile } from '@kelvaron/shared'
import { RemoteDirPickerDialog } from './RemoteDirPickerDialog.tsx'
import { lastPart } from './remote-path.ts'
import { StepAdderDialog } from './StepAdderDialog.tsx'
import { StepCoachDialog } from './StepCoachDialog.tsx'
import type { CardTools, FolderField } from './StepFields.tsx'
import {
  addCard,
  applyRehearsal,
  type BuildCard,
  changeParams,
  setBackupRoot,
  uploadDest,
} from './target-editor-state.ts'
import { UploadCoachDialog } from './UploadCoachDialog.tsx'

/** What lies over the editor for a while. */
export type Overlay =
  | { readonly kind: 'adder' }
  | { readonly kind: 'rehearsal'; readonly stepId: string }
  | { readonly kind: 'upload'; readonly stepId: string }
  | { readonly kind: 'folder'; readonly stepId: string; readonly field: FolderField }

const PICKER_TITLES: Readonly<Record<FolderField, string>> = {
  dest: '选择上传目标',
  root: '选择历史版本目录',
  srcDir: '选择要备份的目录',
  backupRoot: '选择备份目录',
  dir: '选择工作目录',
}

interface EditorOverlaysProps {
  readonly overlay: Overlay | undefined
  /** The step that is being tried out on the server. */
  readonly rehearsed: DeployStep | undefined
  readonly build: BuildCard | undefined
  readonly profile: ProjectProfile | undefined
  readonly tools: CardTools
  readonly onServerUpdate: (server: DeployServer) => void
  readonly onClose: () => void
}

export function EditorOverlays(props: EditorOverlaysProps) {
  const { overlay, rehearsed, build, profile, tools, onServerUpdate, onClose: close } = props
  const { form, change, server, deployDir } = tools
  const paramsOf = (stepId: string) => form.steps.find(({ id }) => id === stepId)?.params
  return (
    <>
      {overlay?.kind === 'adder' ? (
        <StepAdderDialog form={form} onPick={(card) => change((now) => addCard(now, card))} onClose={close} />
      ) : null}
      {server && rehearsed ? (
        <StepCoachDialog
          step={rehearsed}
          server={server}
          onClose={close}
          onServerUpdate={onServerUpdate}
          onSave={(commands) => {
            change((now) => applyRehearsal(now, rehearsed.id, commands))
            close()
          }}
        />
      ) : null}
      {server && overlay?.kind === 'upload' ? (
        <UploadCoachDialog
          server={server}
          artifactLabel={build && artifactLabel(build, profile)}
          artifactKind={profile?.artifactKind}
          initialPath={paramsOf(overlay.stepId)?.dest?.trim() || uploadDest(form)}
          onClose={close}
          onServerUpdate={onServerUpdate}
          onSave={(dest) => {
            change((now) => changeParams(now, overlay.stepId, { dest }))
            close()
          }}
        />
      ) : null}
      {server && overlay?.kind === 'folder' ? (
        <RemoteDirPickerDialog
          server={server}
          title={PICKER_TITLES[overlay.field]}
          initialPath={
            paramsOf(overlay.stepId)?.[overlay.field]?.trim() ||
            (overlay.field === 'dest' && uploadDest(form)) ||
            deployDir
          }
          onClose={close}
          onSave={(path) => {
            const { stepId, field } = overlay
            change((now) =>
              field === 'backupRoot' ? setBackupRoot(now, stepId, path) : changeParams(now, stepId, { [field]: path }),
            )
            close()
          }}
        />
      ) : null}
    </>
  )
}

function artifactLabel({ dir }: BuildCard, profile: ProjectProfile | undefined): string | undefined {
  if (!dir.trim()) return undefined
  const path = profile?.artifactPath?.replace(/^[/\\]/, '')
  return `${lastPart(dir)}/${path && path !== '.' ? path : ''}`
}
