import type { ReportUnit } from '@kelvaron/shared'
import { type ReactNode, useMemo, useState } from 'react'
import { ClearReportsDialog } from './ClearReportsDialog.tsx'
import { DayColumn } from './DayColumn.tsx'
import { ProjectBrowser } from './ProjectBrowser.tsx'
import { groupProjects, type Project } from './projects.ts'
import type { ReportState, ReportStore } from './report-store.ts'
import { projectName, unitKey } from './stats-shared.ts'

interface CodingTabProps {
  readonly store: ReportStore
  readonly state: ReportState
  readonly units: readonly ReportUnit[]
  readonly news: ReactNode
}

/** The projects, and beside them the days of the chosen one with their reports. */
export function CodingTab({ store, state, units, news }: CodingTabProps) {
  const { usage, groups: presets } = state
  const { sessions } = usage
  const groups = useMemo(() => groupProjects(units, sessions, presets), [units, sessions, presets])
  const [cleared, setCleared] = useState<Project>()
  const { selectedUnit } = state
  const chosen = units.find((unit) => unitKey(unit) === selectedUnit)

  return (
    <div className="sheet sides">
      <ProjectBrowser
        groups={groups}
        chosenKey={chosen && unitKey(chosen)}
        hasSessions={sessions.length > 0}
        onChoose={(key) => store.selectUnit(key)}
        onClear={setCleared}
      />
      <section className="sides__main scroll" aria-label={chosen ? `${projectName(chosen, units)} 的日报` : '日报'}>
        {news}
        {chosen ? (
          <DayColumn key={unitKey(chosen)} store={store} state={state} unit={chosen} />
        ) : (
          <p className="empty">选择一个项目查看它的日报</p>
        )}
      </section>
      {cleared ? <ClearReportsDialog store={store} project={cleared} onClose={() => setCleared(undefined)} /> : null}
    </div>
  )
}
