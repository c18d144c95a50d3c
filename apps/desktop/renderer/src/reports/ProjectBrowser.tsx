/*
 * Draws the navigation list of projects under their group headings, each with its days, sessions
 * and active time. It keeps no state: the chosen project comes in as a key, and a press hands a
 * key or a project back to the parent, which does the choosing or clearing.
 */
import { MenuButton, MenuItem } from '../widgets/Menu.tsx'
import type { Project, ProjectGroup } from './projects.ts'
import { activeText } from './stats-shared.ts'

interface ProjectBrowserProps {
  readonly groups: readonly ProjectGroup[]
  /**
   * Compared with the key of each project. Where it doesn't match, aria-current is left out
   * altogether instead of being set to false.
   */
  readonly chosenKey: string | undefined
  /** Whether any session is known, of whatever project. */
  readonly hasSessions: boolean
  readonly onChoose: (key: string) => void
  /**
   * Gets the whole project, not just its key. Nothing is asked here before the call, so a
   * confirmation is up to the parent.
   */
  readonly onClear: (project: Project) => void
}

/**
 * A project without a label gets the placeholder line only while no session is known at all; once
 * some are, the line is dropped for it.
 */
export function ProjectBrowser({ groups, chosenKey, hasSessions, onChoose, onClear }: ProjectBrowserProps) {
  // Adds up the groups, so groups of 2 and 3 projects give 5 in the heading.
  const count = groups.reduce((sum, { projects }) => sum + projects.length, 0)
  return (
    <nav className="sides__list scroll" aria-label="项目">
      <header className="group__head">
        <h2>会话统计</h2>
        <span className="count">{count}</span>
      </header>
      {groups.map(({ name, projects }) => (
        <section key={name} aria-label={name}>
          <h3 className="sides__group" title={`编程面板的分组「${name}」`}>
            <span className="cut">{name}</span>
            <span className="count">{projects.length}</span>
          </h3>
          {projects.map((project) => (
            <div key={project.key} className="project">
              <button
                type="button"
                aria-current={project.key === chosenKey || undefined}
                title={project.label ? `${project.unit.cwd}\n最近会话：${project.label}` : project.unit.cwd}
                onClick={() => onChoose(project.key)}
              >
                <span className="line project__name">
                  <span className="cut">{project.name}</span>
                  {project.unit.cliCmd ? <span className="badge badge--line mono">{project.unit.cliCmd}</span> : null}
                </span>
                {project.label || !hasSessions ? (
                  <span className="hint cut">{project.label || '最近会话暂无记录'}</span>
                ) : null}
                <span className="hint num cut">
                  {project.days} 天 · {project.unit.sessionCount} 场 · {activeText(project.unit.totalActiveMs)}
                </span>
              </button>
              <MenuButton icon="more" label={`${project.name}：更多操作`} title="更多操作">
                <MenuItem
                  danger
                  icon="trash"
                  title="清空右侧所有日期的报告（会话记录保留）"
                  onSelect={() => onClear(project)}
                >
                  清空
                </MenuItem>
              </MenuButton>
            </div>
          ))}
        </section>
      ))}
    </nav>
  )
}
