import { randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { receiveUpload } from './form-upload.ts'
import { type Ground, Refusal, recordOf, type Section } from './sections.ts'
import type { AppVersion } from './state.ts'

const BASE = '/api/v1/app-versions'

/** Releases of Pelora and of its phone app. Whoever is logged in may publish. */
export function versionsSection({ file, folder }: Ground): Section {
  const { state } = file
  let packages = folder && join(folder, 'packages')
  const packageOf = (id: string): string => {
    packages ??= mkdtempSync(join(tmpdir(), 'local-cloud-packages-'))
    mkdirSync(packages, { recursive: true })
    return join(packages, id)
  }
  const keep = (versions: readonly AppVersion[]) => {
    state.versions = versions
    file.save()
  }
  const ofPlatform = (platform: string | null) =>
    state.versions.filter((version) => !platform || version.platform === platform)
  const find = (id = ''): AppVersion => {
    const version = state.versions.find((candidate) => candidate.id === id)
    if (!version) throw new Refusal(404, '版本不存在')
    return version
  }

  return {
    open: {
      // also opened by a phone's browser, from the QR code
      [`GET ${BASE}/:id/download`]: ({ parameters: { id } }) => {
        const version = find(id)
        return { file: { path: packageOf(version.id), name: version.fileName } }
      },
    },
    users: {
      [`GET ${BASE}/latest`]: (_, { query }) => {
        const [latest] = ofPlatform(query.get('platform')).toSorted((a, b) => b.versionCode - a.versionCode)
        return { json: latest ?? {} }
      },
      [`GET ${BASE}`]: (_, { query }) => ({ json: { versions: ofPlatform(query.get('platform')) } }),
      [`POST ${BASE}`]: async (user, { files }) => {
        if (!files) throw new Refusal(400, '没有安装包')
        const id = `v_${randomBytes(6).toString('hex')}`
        const target = packageOf(id)
        try {
          const { fields, fileName, size, sha256 } = await receiveUpload(files, target)
          const { platform, version = '', versionCode, force, notes } = fields
          if (platform !== 'desktop' && platform !== 'android') throw new Refusal(400, '平台无法识别')
          if (!/^\d+\.\d+\.\d+$/.test(version)) throw new Refusal(400, '版本号格式应为 x.y.z')
          if (fields.sha256 !== sha256) throw new Refusal(400, '安装包校验失败')
          const code = Number(versionCode)
          const highest = Math.max(0, ...ofPlatform(platform).map((other) => other.versionCode))
          if (!(code > highest)) throw new Refusal(409, `版本序号必须大于 ${highest}`)
          const published: AppVersion = {
            id,
            platform,
            version,
            versionCode: code,
            force: force === 'true',
            ...(notes && { notes }),
            fileName,
            fileSize: size,
            sha256,
            downloadUrl: `${BASE}/${id}/download`,
            createdAt: Date.now(),
            createdBy: user.displayName,
          }
          keep([published, ...state.versions])
          return { json: published }
        } catch (error) {
          rmSync(target, { force: true })
          throw error
        }
      },
      [`PATCH ${BASE}/:id`]: (_, { body, parameters: { id } }) => {
        const { force, notes } = recordOf(body)
        const changed: AppVersion = {
          ...find(id),
          ...(typeof force === 'boolean' && { force }),
          ...(typeof notes === 'string' && { notes }),
        }
        keep(state.versions.map((version) => (version.id === changed.id ? changed : version)))
        return { json: changed }
      },
      [`DELETE ${BASE}/:id`]: (_, { parameters: { id } }) => {
        const version = find(id)
        keep(state.versions.filter((other) => other !== version))
        rmSync(packageOf(version.id), { force: true })
        return { json: { ok: true } }
      },
    },
    close() {
      if (!folder && packages) rmSync(packages, { recursive: true, force: true })
    },
  }
}
