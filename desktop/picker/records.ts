/** What the screen picker's page and the desktop process say to each other. */

/** A screen or a window that can be shared. */
export type PickerSource = {
  id: string
  name: string
  kind: 'screen' | 'window'
  /** Pictures as data addresses; null when the system has none. */
  thumbnail: string | null
  icon: string | null
}

/** What the page finds as `window.screenPicker`. */
export type PickerBridge = {
  sources(): Promise<PickerSource[]>
  /** False when the source is gone by now; nothing is shared then. */
  pick(id: string): Promise<boolean>
  cancel(): Promise<true>
}
