import { phoneAppDownload } from '../account.ts'
import { event, type LooseRecord, request } from './rows.ts'

export const phoneAppRows = {
  appMobileLatest: request<LooseRecord>()(),
  appMobileDownload: request<LooseRecord>()(phoneAppDownload),
  onAppMobileDlProgress: event<{ pct: number }>(),
}
