/** The bridge script of the screen picker: three requests, and nothing else of this machine. */
import { contextBridge, ipcRenderer } from 'electron'
import type { PickerBridge } from './records.ts'

const bridge: PickerBridge = {
  sources: () => ipcRenderer.invoke('zelto:screen-picker:sources'),
  pick: id => ipcRenderer.invoke('zelto:screen-picker:pick', String(id)),
  cancel: () => ipcRenderer.invoke('zelto:screen-picker:cancel'),
}
contextBridge.exposeInMainWorld('screenPicker', bridge)
