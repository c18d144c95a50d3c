import { join } from 'node:path'
import type { Places } from '../agents/places.ts'
import type { AttachmentStore } from '../attachments/attachment-store.ts'
import type { CloudAuth } from '../cloud/cloud-auth.ts'
import type { Host } from '../host/host.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import type { LlmChat } from '../llm/llm-chat.ts'
import type { BridgeClient } from '../relay/bridge-client.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TermSense } from '../sensing/term-sense.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { RecordingWishes } from './recording-wishes.ts'
import { ReportApi } from './report-api.ts'
import { ReportConfigPush } from './report-config.ts'
import { enrichReportRecords } from './report-enrich.ts'
import { reportHandlers } from './report-handlers.ts'
import { ReportPages } from './report-html.ts'
import { providerInfos, type ReportProviders } from './report-providers.ts'
import { logFailure, ReportPush } from './report-push.ts'
import { ReportRecorder } from './report-recorder.ts'
import { ReportRecords } from './report-records.ts'
import { ReportUploads } from './report-uploads.ts'
import { TranscriptFolders } from './transcript-folders.ts'
import { UnsentReports } from './unsent-reports.ts'

/** After a registration, so that not everything asks the cloud at once. */
const RECORDS_DELAY_MS = 6000
const CONFIG_DELAY_MS = 6500

interface ReportsOptions extends Places {
  readonly host: Pick<Host, 'openPath' | 'openExternal'>
  readonly dataFolder: string
  readonly settings: SettingAccess
  readonly auth: Pick<CloudAuth, 'getCloudApiBase' | 'getEffectiveToken' | 'getEffectiveUserId'>
  readonly getDeviceId: () => string
  readonly relay: Pick<BridgeClient, 'afterRegistration'>
  readonly attachments: Pick<AttachmentStore, 'taskFileOf'>
  readonly llm: Pick<LlmChat, 'summarizeCodingSession' | 'summarizeRoundCompletion' | 'distillRoundRequirement'>
  readonly providers: ReportProviders
  readonly terminals: Pick<
    Terminals,
    | 'sessionCreatedSubscribers'
    | 'sessionEndSubscribers'
    | 'onCliInstruction'
    | 'terminal'
    | 'shellStreamList'
    | 'shellStreamGetStats'
  >
  readonly sensing: Pick<Sensing, 'agent'>
  readonly rounds: Pick<TermSense, 'onTermSenseRound' | 'onTermSenseRoundUpsert'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
}

/** What the agents have done: recorded here, kept by the cloud, read as pages. */
export function openReports(options: ReportsOptions) {
  const { host, home, environment, dataFolder, settings, auth, getDeviceId, relay, llm, providers } = options
  const { terminals, sensing, rounds, queue } = options
  const getUserId = () => auth.getEffectiveUserId()
  const wishes = new RecordingWishes(settings, getUserId)
  const isRecorded = (userId: string) => wishes.isRecorded(userId)
  const providerInfoOf = providerInfos(terminals, providers)

  const recorder = new ReportRecorder({
    ...{ terminals, queue, providerInfoOf, isRecorded, getUserId },
    summaries: {
      summarizeRound: (answer) => llm.summarizeRoundCompletion(answer),
      distillRequirement: (question, context) => llm.distillRoundRequirement(question, context),
    },
  })
  const records = new ReportRecords({ recorder, terminals })
  const push = new ReportPush({
    ...{ recorder, records, terminals, sensing },
    uploads: new ReportUploads({ access: auth, getUserId, getDeviceId }),
    running: new UnsentReports(join(dataFolder, 'report-records-running.json')),
    pending: new UnsentReports(join(dataFolder, 'report-records-pending.json')),
    summarize: (material, plain) => llm.summarizeCodingSession(material, plain),
  })
  const config = new ReportConfigPush({ file: join(dataFolder, 'report-config-pending.json'), access: auth, getUserId })

  terminals.sessionCreatedSubscribers.add(({ sessionId }) => recorder.openSession(sessionId))
  terminals.sessionEndSubscribers.add((_sessionId, snapshot) => void push.handleSessionEnd(snapshot).catch(logFailure))
  terminals.onCliInstruction((sessionId, text) => recorder.handleInstruction(sessionId, text))
  rounds.onTermSenseRound((round) => recorder.handleSenseRound(round))
  rounds.onTermSenseRoundUpsert((roundId, patch) => recorder.handleSenseUpsert(roundId, patch))
  /** What waits of terminals that have ended, then of those that run. */
  const sendMissing = async () => {
    await push.flushPendingReportRecords()
    await push.pushAll()
  }
  relay.afterRegistration(RECORDS_DELAY_MS, () => void sendMissing().catch(logFailure))
  relay.afterRegistration(CONFIG_DELAY_MS, () => void config.flushPendingReportConfig())
  push.start()

  const transcripts = new TranscriptFolders({ home, environment })
  const api = new ReportApi({
    access: auth,
    getUserId,
    getDeviceId,
    enrich: (found) => enrichReportRecords(found, { providers: providers.store.providerList(), transcripts }),
  })
  const pages = new ReportPages({
    folder: join(dataFolder, 'reports'),
    host,
    fileOfAttachment: (url) => options.attachments.taskFileOf(url),
    getUserId,
  })
  return {
    handlers: reportHandlers({
      ...{ api, pages, host, terminals, queue },
      sendMissing,
      hasOwnWork: (sessionId) => records.ofRunning(sessionId).length > 0,
      pushLiveSessionRecord: (sessionId) => push.pushLiveSessionRecord(sessionId),
      withWaiting: (answered) => config.withWaiting(answered),
      roundsTodayFor: (cwd, cliCmd) => records.roundsTodayFor(cwd, cliCmd),
    }),
    queueChanged: (sessionId: string) => recorder.queueChanged(sessionId),
    recordingChosen(isOn: boolean) {
      wishes.note(isOn)
      void config.pushReportConfig({ enabled: isOn })
    },
    /** The user has chosen when day reports are made. */
    pushReportConfig: config.pushReportConfig.bind(config),
    dispose: () => push.dispose(),
  }
}
