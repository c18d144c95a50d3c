export interface CloudUser {
  readonly id: string
  readonly displayName: string
  readonly avatarUrl: string
}

interface DeploymentBook {
  readonly servers?: unknown
  readonly targets?: unknown
  readonly runs: readonly { readonly id: unknown }[]
}

export interface PairedDesktop {
  readonly deviceId: string
  readonly name: string
}

export interface StoredPlan {
  readonly id: string
  readonly updatedAt: number
  readonly lastRun?: { readonly at: number }
  readonly [field: string]: unknown
}

export interface PlanBook {
  readonly plans: Record<string, StoredPlan>
  /** When a deleted plan was last changed: a desktop that was off must not bring it back. */
  readonly deleted: Record<string, number>
}

export interface Reminder {
  readonly id: string
  readonly cron: string
  readonly prompt: string
  readonly recurring: boolean
  readonly enabled: boolean
  readonly nextFireAt?: number
  readonly lastFiredAt?: number
}

export interface ReportConfig {
  readonly tz?: string
  readonly enabled?: boolean
  /** `HH:mm`. */
  readonly autoTime?: string
  /** The last day whose reports were made by themselves. */
  readonly reportedUpTo?: string
}

export interface AppVersion {
  readonly id: string
  readonly platform: 'desktop' | 'android'
  readonly version: string
  readonly versionCode: number
  readonly force: boolean
  readonly notes?: string
  readonly fileName: string
  readonly fileSize: number
  readonly sha256: string
  readonly downloadUrl: string
  readonly createdAt: number
  readonly createdBy?: string
}

/** What the cloud keeps in its file. */
export interface CloudState {
  /** Where the cloud listens; kept, so that a later start finds a running one. Nobody may know the path but its user. */
  address: { port: number; path: string }
  /** By the hash of the login token. */
  readonly logins: Record<string, CloudUser>
  /** By the user's id. */
  readonly settings: Record<string, { settings: Record<string, string>; updatedAt: number }>
  readonly presets: Record<string, readonly unknown[]>
  /** The desktops that the phones of a user were paired with. */
  readonly pairs: Record<string, readonly PairedDesktop[]>
  readonly plans: Record<string, PlanBook>
  readonly reminders: Record<string, readonly Reminder[]>
  readonly reportConfigs: Record<string, ReportConfig>
  /** By user and device. */
  readonly deployment: Record<string, DeploymentBook>
  /** Newest first; they belong to everybody. */
  versions: readonly AppVersion[]
}
