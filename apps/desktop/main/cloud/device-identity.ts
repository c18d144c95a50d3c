import { randomBytes } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { maybe, openRecord, type ReadBy, type Reader, read, record, text } from '@kelvaron/shared'
import { atomicWrite, atomicWriteAll, OWNER_ONLY } from '../kit/atomic-write.ts'
import { logOf } from '../kit/log.ts'
import { readOwnFile } from '../kit/own-file.ts'

const log = logOf('BridgeClient')

const SHORTEST_PAIR_CODE = 4

const DEVICE_FILE = 'device-name.json'
/** Under another id this computer would lose its plans and its phone, so a damaged file must not bring one. */
const DEVICE_COPY = 'device-name.copy.json'
const deviceFile = openRecord({ name: maybe(text), id: maybe(text), host: maybe(text), folder: maybe(text) })
const pairFile = record({ pairCode: text })

/** What belongs to this computer's user and not to one application: `.kelvaron` in the home folder. */
export function pickHomeDataFolder(home: string, environment: NodeJS.ProcessEnv): string {
  return environment.KELVARON_DATA_DIR || join(home, '.kelvaron')
}

/** Nobody else on this computer may look into `.kelvaron`: what was told to the agents lies there. */
export function protectHomeDataFolder(home: string): void {
  const folder = join(home, '.kelvaron')
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    chmodSync(folder, 0o700)
  } catch {
    // whoever needs it says what is wrong with it
  }
}

/** This desktop as the cloud and the phone know it. */
export class DeviceIdentity {
  /** Its folder was copied from another computer since the last start. Both have one id, until their user changes it. */
  readonly isCopied: boolean = false
  readonly #folder: string
  readonly #hostName: string
  #device: ReadBy<typeof deviceFile>
  #deviceId: string
  #pairCode: string | undefined

  constructor(homeDataFolder: string, hostName: string) {
    this.#folder = homeDataFolder
    this.#hostName = hostName
    this.#pairCode = this.#loadPairCode()
    const device = this.#readFile(DEVICE_FILE, deviceFile) ?? this.#readFile(DEVICE_COPY, deviceFile)
    this.#device = device ?? {}
    const isDamaged = !device && existsSync(join(this.#folder, DEVICE_FILE))
    if (!isDamaged && !device?.id?.trim()) this.#keepFirstId()
    this.#deviceId = this.#computeDeviceId()
    if (!isDamaged) this.isCopied = this.#notePlace()
    // a phone that was paired knows the id; a new one must find the computer that shows the code
    if (this.isCopied) this.#pairCode = this.#makePairCode()
  }

  getDeviceId(): string {
    return this.#deviceId
  }

  loadDeviceName(): string {
    return this.#device.name?.trim() || this.#hostName
  }

  /** Throws when the file can't be written. */
  saveDeviceName(name: string): void {
    this.#writeDevice({ name })
  }

  /** A changed id is a new desktop for the cloud and the phone. Throws when the file can't be written. */
  saveDeviceIdOverride(id: string): void {
    this.#writeDevice({ id })
    this.#deviceId = this.#computeDeviceId()
  }

  /** What the user types into the phone to link it with this desktop. */
  get pairCode(): string {
    this.#pairCode ??= this.#makePairCode()
    return this.#pairCode
  }

  /**
   * A laptop gets another host name in another network, and is still the same to its plans and to the phone. Two computers
   * of one user may have the same name: plans would then run on both, and the phone would reach whichever came last.
   */
  #keepFirstId(): void {
    // one that was in use before keeps its id
    const id = this.#pairCode ? this.#hostId() : `${this.#hostId()}-${randomBytes(3).toString('hex')}`
    try {
      this.#writeDevice({ id })
    } catch {
      // the next start may keep it
    }
  }

  /**
   * Answers whether it was another computer before. A laptop gets another host name in another network, and a folder that
   * comes back from a backup is another one on the same disk: only both together tell.
   */
  #notePlace(): boolean {
    const { host, folder } = this.#device
    try {
      const place = { host: this.#hostName, folder: String(statSync(this.#folder, { bigint: true }).ino) }
      if (host === place.host && folder === place.folder) return false
      this.#writeDevice(place)
      return host !== undefined && host !== place.host && folder !== place.folder
    } catch {
      return false // the next start may tell
    }
  }

  #computeDeviceId(): string {
    const kept = this.#device.id?.trim()
    return `desktop-${kept ? kept.replace(/[^A-Za-z0-9._-]/g, '-') : this.#hostId()}`
  }

  #hostId(): string {
    return this.#hostName.replace(/[^A-Za-z0-9]/g, '-')
  }

  #writeDevice(change: ReadBy<typeof deviceFile>): void {
    const updatedAt = new Date().toISOString()
    const device = { ...this.#device, ...change, updatedAt }
    const content = JSON.stringify(device, null, 2)
    atomicWriteAll([DEVICE_FILE, DEVICE_COPY].map((name) => ({ file: join(this.#folder, name), content })))
    this.#device = device
  }

  #loadPairCode(): string | undefined {
    const code = this.#readFile('pair-code.json', pairFile)?.pairCode
    return code && code.length >= SHORTEST_PAIR_CODE ? code : undefined
  }

  #makePairCode(): string {
    const pairCode = randomBytes(4).toString('hex').toUpperCase()
    log.info('New pair code created')
    try {
      atomicWrite(join(this.#folder, 'pair-code.json'), JSON.stringify({ pairCode }), OWNER_ONLY)
    } catch {
      // it then serves for this run only
    }
    return pairCode
  }

  #readFile<Some extends Reader>(name: string, reader: Some): ReadBy<Some> | undefined {
    const content = readOwnFile(join(this.#folder, name))
    try {
      return content && read(reader, JSON.parse(content.toString('utf8')))
    } catch {
      return undefined // damaged
    }
  }
}
