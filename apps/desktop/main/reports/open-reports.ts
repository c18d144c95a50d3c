import { join } from 'node:path'
import type { AttachmentStore } from '../attachments/attachment-store.ts'
import type { CloudAuth } from '../cloud/cloud-auth.ts'
import type { Host } from '../host/host.ts'
import type { Providers } from '../providers/open-providers.ts'
import type { TaskQueue } from '../queue/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { ReportApi } from './report-api.ts'
import { enrichReportRecords } from './report-enrich.ts'
import { reportHandlers } from './report-handlers.ts'
import { ReportPages } from './report-html.ts'
import { TranscriptFolders } from './transcript-spans.ts'

/** What the agents have done: recorded here, kept by the cloud, read as pages. */
export function openReports(options: {
  readonly host: Host
  readonly home: string
  readonly dataFolder: string
  readonly auth: CloudAuth
  readonly getDeviceId: () => string
  readonly attachments: AttachmentStore
  readonly providers: Pick<Providers, 'store'>
  readonly terminals: Terminals
  readonly queue: TaskQueue
}) {
  const { host, home, dataFolder, auth, getDeviceId, attachments, providers, terminals, queue } = options
  const transcripts = new TranscriptFolders(home)
  const api = new ReportApi({
    access: auth,
    getDeviceId,
    enrich: (records) => enrichReportRecords(records, { providers: providers.store.providerList(), transcripts }),
  })
  const pages = new ReportPages({
    folder: join(dataFolder, 'reports'),
    host,
    fileOfAttachment: (url) => attachments.taskFileOf(url),
  })
  return {
    handlers: reportHandlers({
      ...{ api, pages, host, terminals, queue },
      pushLiveSessionRecord: async () => false,
      roundsTodayFor: () => 0,
    }),
  }
}
