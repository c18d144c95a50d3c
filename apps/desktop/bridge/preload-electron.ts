import { contextBridge, type IpcRendererEvent, ipcRenderer } from 'electron'
import { createPageBridge } from './page-bridge.ts'
import { RECEIPT_CHANNEL } from './receipt.ts'
import { REST_CHANNEL, setAtRest } from './rest.ts'

/** They stand before the reason of each failure, and pages show the reason to the user. */
const ELECTRONS_WORDS = /^Error invoking remote method '\w+': (\w*Error: )?/

const bridge = createPageBridge({
  invoke: async (method, args) => {
    try {
      return await ipcRenderer.invoke(method, ...args)
    } catch (error) {
      throw new Error(String((error as Error).message).replace(ELECTRONS_WORDS, ''))
    }
  },
  send: (method, args) => ipcRenderer.send(method, ...args),
  on: (event, listener) => {
    const entry = (_event: IpcRendererEvent, value: unknown) => listener(value)
    ipcRenderer.on(event, entry)
    return () => {
      ipcRenderer.off(event, entry)
    }
  },
})

contextBridge.exposeInMainWorld('kelvaron', bridge)
ipcRenderer.on(REST_CHANNEL, (_event, isAtRest: boolean) => setAtRest(isAtRest))
ipcRenderer.on(RECEIPT_CHANNEL, () => ipcRenderer.send(RECEIPT_CHANNEL))
// a page that was here before can't give the one it was asked for any more
ipcRenderer.send(RECEIPT_CHANNEL)
