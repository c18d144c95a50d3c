import type { PhoneHandlers } from '@kelvaron/shared'
import type { Host } from '../host/host.ts'
import type { EnvReader } from '../kit/env-utils.ts'
import { attachmentHandlers } from './attachment-handlers.ts'
import { AttachmentStore } from './attachment-store.ts'
import { OssUpload, readObjectStorageConfig } from './oss-upload.ts'

/** Comes before the first window, whose pages show attachments. */
export function openAttachments(options: {
  readonly host: Host
  readonly dataFolder: string
  readonly readEnv: EnvReader
}) {
  const { host, dataFolder, readEnv } = options
  const ossConfig = readObjectStorageConfig(readEnv)
  const upload = ossConfig && new OssUpload(ossConfig)
  const store = new AttachmentStore(dataFolder, upload)
  store.initAttachmentStore()
  host.serveAttachments((url) => store.serve(url))
  const phoneHandlers: PhoneHandlers<'attachments'> = {
    'attach:save': async (picture) => {
      const saved = await store.saveAttachmentLocally(picture)
      // the phone puts it among the pictures of a task as it is
      return { ...saved, name: saved.fileName, fileUrl: saved.url }
    },
    'attach:read': (wanted) => store.readAttachmentForMobile(wanted),
  }
  return { store, handlers: attachmentHandlers({ store, host }), phoneHandlers, dispose: () => upload?.dispose() }
}
