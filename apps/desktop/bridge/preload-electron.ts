import { contextBridge, type IpcRendererEvent, ipcRenderer } from 'electron'
import { createPageBridge } from './page-bridge.ts'
import { RECEIPT_CHANNEL } from './receipt.ts'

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
ipcRenderer.on(RECEIPT_CHANNEL, () => ipcRenderer.send(RECEIPT_CHANNEL))
// a page that was here before can't give the one it was asked for any more
ipcRenderer.send(RECEIPT_CHANNEL)
