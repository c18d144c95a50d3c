import { contextBridge, type IpcRendererEvent, ipcRenderer } from 'electron'
import { createPageBridge } from './page-bridge.ts'
import { RECEIPT_CHANNEL } from './receipt.ts'
import { REST_CHANNEL, setAtRest } from './rest.ts'

const bridge = createPageBridge({
  invoke: (method, args) => ipcRenderer.invoke(method, ...args),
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
