import type { ProjectProfile } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { IconButton } from '../widgets/Button.tsx'
import { BuildCommandCombo, FormField, PathField } from './EditorBlocks.tsx'
import type { BuildCard } from './target-editor-state.ts'

interface BuildFieldsProps {
  readonly build: BuildCard
  readonly profile: ProjectProfile | undefined
  readonly onChange: (fields: Partial<BuildCard>) => void
}

export function BuildFields({ build, profile, onChange }: BuildFieldsProps) {
  async function browse() {
    const dir = (await callBridge('pickDirectory'))?.path
    if (dir) onChange({ dir })
  }
  return (
    <>
      <PathField
        label="本地项目目录"
        value={build.dir}
        placeholder="D:\work\my-project"
        onText={(dir) => onChange({ dir })}
      >
        <IconButton size="s" icon="folder" label="浏览本机目录" onClick={() => void browse()} />
      </PathField>
      <FormField label="编译操作" note="构建/打包命令">
        {(id) => <BuildCommandCombo id={id} profile={profile} value={build.cmd} onText={(cmd) => onChange({ cmd })} />}
      </FormField>
      <PathField
        label="产物位置"
        note="从项目目录算起，留空自动识别"
        value={build.artifact}
        placeholder={profile?.artifactPath ?? 'dist'}
        onText={(artifact) => onChange({ artifact })}
      />
      {profile?.isMissing ? <p className="hint hint--bad is-wide">这台电脑上没有这个项目目录</p> : null}
      {profile && profile.kind !== 'unknown' ? (
        <p className="hint is-wide">
          {[
            profile.label,
            profile.artifactHint && `产物：${profile.artifactHint}`,
            profile.evidence.length > 0 && `依据 ${profile.evidence.join(' · ')}`,
          ]
            .filter(Boolean)
            .join(' · ')}
        </p>
      ) : null}
    </>
  )
}
