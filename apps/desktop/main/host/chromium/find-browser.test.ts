import { expect, test } from 'vitest'
import { installedPlaces } from './find-browser.ts'

test('browsers are looked for where Windows and macOS keep them', () => {
  const windows = installedPlaces('win32', {
    ProgramFiles: 'C:\\Program Files',
    LOCALAPPDATA: 'C:\\Users\\ming\\Local',
  })
  expect(windows).toContain('C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe')
  expect(windows).toContain('C:\\Users\\ming\\Local\\Google\\Chrome\\Application\\chrome.exe')
  const mac = installedPlaces('darwin', { HOME: '/Users/ming' })
  expect(mac).toContain('/Applications/Google Chrome.app/Contents/MacOS/Google Chrome')
  expect(mac).toContain('/Users/ming/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge')
})
