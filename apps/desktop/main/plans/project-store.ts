import {
  makeId,
  type ProjectPatch,
  type ProjectPresetRef,
  type ProjectRecord,
  projectRecord,
  type TermPresetGroup,
  type TermPresetSession,
} from '@kelvaron/shared'
import { JsonStore, storedList } from '../kit/json-store.ts'
import { logOf } from '../kit/log.ts'
import { isMarkedDone, type SettingAccess } from '../kit/setting-access.ts'
import { typedFolder } from '../kit/typed-folder.ts'
import { absoluteFolder, folderName, rootKey } from './project-store-folders.ts'

const log = logOf('Projects')

/** Set once the presets from before there were projects have been read. */
const MIGRATED_KEY = 'projects.derived.migrated'

interface ProjectStoreOptions {
  readonly file: string
  readonly settings: SettingAccess
  readonly getDeviceId: () => string
  readonly platform?: NodeJS.Platform
}

/** One project for each folder that the user works in. Nobody enters them: presets and started agents make them. */
export class ProjectStore {
  readonly #options: ProjectStoreOptions
  readonly #platform: NodeJS.Platform
  readonly #store: JsonStore<readonly ProjectRecord[]>

  constructor(options: ProjectStoreOptions) {
    this.#options = options
    this.#platform = options.platform ?? process.platform
    this.#store = new JsonStore<readonly ProjectRecord[]>({
      file: options.file,
      name: '[Projects]',
      parse: (content) => readProjects(content, this.#platform),
      toFile: (projects) => ({ version: 1, projects }),
    })
    log.info(`loaded ${this.#store.value.length} project(s) from ${options.file}`)
  }

  projectList(): readonly ProjectRecord[] {
    return this.#store.value
  }

  projectGet(id: string): ProjectRecord | undefined {
    return this.projectList().find((project) => project.id === id)
  }

  projectByRoot(folder: string): ProjectRecord | undefined {
    if (!folder.trim()) return undefined
    const key = rootKey(folder, this.#platform)
    return this.projectList().find((project) => rootKey(project.root, this.#platform) === key)
  }

  /** The folder's project, made when it is missing. A known name or command stays; nothing without a folder. */
  projectEnsure(input: {
    readonly root: string
    readonly name?: string
    readonly cliCmd?: string
    readonly preset?: ProjectPresetRef
  }): ProjectRecord | undefined {
    if (!input.root.trim()) return undefined
    const project = this.projectByRoot(input.root) ?? this.#newProject(input.root, input.name)
    const { preset } = input
    const isNewPreset = preset && !project.presets.some(({ id }) => id === preset.id)
    return this.#put({
      ...project,
      deviceId: this.#options.getDeviceId() || project.deviceId,
      defaultCli: project.defaultCli || input.cliCmd || '',
      presets: isNewPreset ? [...project.presets, preset] : project.presets,
    })
  }

  /** For a known folder this renames its project. */
  projectCreate(input: {
    readonly root: string
    readonly name?: string
    readonly defaultCli?: string
  }): ProjectRecord | undefined {
    const { root, name, defaultCli } = input
    const project = this.projectEnsure({ root, ...(name && { name }), ...(defaultCli && { cliCmd: defaultCli }) })
    return project && this.#put({ ...project, ...(name && { name }), ...(defaultCli && { defaultCli }) })
  }

  projectUpdate(id: string, patch: ProjectPatch): ProjectRecord | undefined {
    const project = this.projectGet(id)
    if (!project) return undefined
    const root = patch.root?.trim()
    return this.#put({
      ...project,
      name: patch.name?.trim() || project.name,
      root: root ? absoluteFolder(root, this.#platform) : project.root,
      ...(patch.defaultCli !== undefined && { defaultCli: patch.defaultCli }),
      ...('deployTargetId' in patch && { deployTargetId: patch.deployTargetId }),
      ...('profile' in patch && { profile: patch.profile }),
    })
  }

  projectRemove(id: string): boolean {
    if (!this.projectGet(id)) return false
    this.#store.set(this.projectList().filter((project) => project.id !== id))
    return true
  }

  /** Brings each folder's presets up to date. Projects that no preset names stay: they may hold the user's own choices. */
  projectSyncFromPresets(groups: readonly TermPresetGroup[]): number {
    const folders = presetsByFolder(groups, this.#platform)
    for (const { root, cliCmd, presets, labels } of folders) {
      const project = this.projectEnsure({ root, cliCmd })
      if (project) this.#put({ ...project, presets, labels })
    }
    return folders.length
  }

  projectDropPreset(presetId: string): void {
    for (const project of this.projectList()) {
      const presets = project.presets.filter(({ id }) => id !== presetId)
      if (presets.length < project.presets.length) this.#put({ ...project, presets })
    }
  }

  /** After the user saved the presets. */
  followPresets(groups: readonly TermPresetGroup[]): void {
    try {
      this.projectSyncFromPresets(groups)
      const known = new Set(presetsIn(groups).map(({ preset }) => preset.id))
      const gone = this.projectList().flatMap(({ presets }) => presets.filter(({ id }) => !known.has(id)))
      for (const { id } of gone) this.projectDropPreset(id)
    } catch (error) {
      log.warn('sync from presets failed:', error)
    }
  }

  /** Once: presets are older than projects. */
  migrateProjectsFromPresets(getGroups: () => readonly TermPresetGroup[]): number {
    const { settings } = this.#options
    if (isMarkedDone(settings, MIGRATED_KEY)) return 0
    try {
      const count = this.projectSyncFromPresets(getGroups())
      settings.setSetting(MIGRATED_KEY, '1')
      if (count > 0) log.info(`derived ${count} project(s) from existing presets`)
      return count
    } catch (error) {
      log.warn('preset→project derivation failed (will retry next boot):', error)
      return 0
    }
  }

  /** The project of a new terminal. Only agents in a folder have one. */
  deriveProjectId(
    cwd: string | undefined,
    kind: string | undefined,
    cliCmd?: string,
    presetId?: string,
    presetName?: string,
  ): string | undefined {
    const root = cwd?.trim()
    if (!root || kind !== 'cli') return undefined
    try {
      const command = cliCmd ?? ''
      const preset = presetId ? { id: presetId, name: presetName || presetId, cliCmd: command } : undefined
      return this.projectEnsure({ root, cliCmd: command, ...(preset && { preset }) })?.id
    } catch (error) {
      log.warn('derive on spawn failed:', error)
      return undefined
    }
  }

  /** Writes a change that still waits, such as at quit. */
  flush(): void {
    this.#store.flush()
  }

  #newProject(folder: string, name: string | undefined): ProjectRecord {
    const now = Date.now()
    const root = absoluteFolder(folder, this.#platform)
    const project = {
      id: makeId('pj', 6, now),
      name: name || folderName(root, this.#platform),
      root,
      defaultCli: '',
      presets: [],
      labels: [],
      deviceId: '',
      createdAt: now,
      updatedAt: now,
    }
    log.info(`created project ${project.id} (${project.name}) root=${root}`)
    return project
  }

  #put(changed: ProjectRecord): ProjectRecord {
    const project = { ...changed, updatedAt: Date.now() }
    const projects = this.projectList()
    const index = projects.findIndex(({ id }) => id === project.id)
    this.#store.set(index < 0 ? [...projects, project] : projects.with(index, project))
    return project
  }
}

function readProjects(content: unknown, platform: NodeJS.Platform): ProjectRecord[] {
  return storedList(content, 'projects', projectRecord).map((project) => ({
    ...project,
    name: project.name || folderName(project.root, platform),
  }))
}

interface PresetFolder {
  readonly root: string
  cliCmd: string
  readonly presets: ProjectPresetRef[]
  readonly labels: string[]
}

function presetsByFolder(groups: readonly TermPresetGroup[], platform: NodeJS.Platform): PresetFolder[] {
  const folders = new Map<string, PresetFolder>()
  for (const { preset, label } of presetsIn(groups)) {
    const { id, name, permMode } = preset
    const root = typedFolder(preset.cwd ?? '')
    if (!root) continue
    const key = rootKey(root, platform)
    const folder = folders.get(key) ?? { root, cliCmd: '', presets: [], labels: [] }
    folders.set(key, folder)
    const cliCmd = preset.cliCmd ?? ''
    folder.presets.push({ id, name: name || id, cliCmd, ...(permMode && { permMode }) })
    folder.cliCmd ||= cliCmd
    if (label && !folder.labels.includes(label)) folder.labels.push(label)
  }
  return [...folders.values()]
}

function presetsIn(groups: readonly TermPresetGroup[]): { preset: TermPresetSession; label: string }[] {
  return groups.flatMap(({ name, sessions = [] }) => sessions.map((preset) => ({ preset, label: name.trim() })))
}
