import { type PhoneAppLatest, type PhoneAppSaved, phoneAppDownload } from '../phone-app.ts'
import { event, request } from './rows.ts'

export const phoneAppRows = {
  appMobileLatest: request<PhoneAppLatest>()(),
  appMobileDownload: request<PhoneAppSaved>()(phoneAppDownload),
  onAppMobileDlProgress: event<{ pct: number }>(),
}
