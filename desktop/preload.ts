/**
 * The bridge script: it runs in a page's sandbox before the page does and gives it `window.zelto`, its only way to
 * this machine. Frames within the page get nothing but confined. Built to one CommonJS file, because a sandboxed script
 * can require nothing but `electron`.
 */
import { contextBridge, ipcRenderer } from 'electron'
import { APP_ORIGIN, BRIDGE_MEMBERS, type BridgeMember } from '../common/bridge.ts'
import { confineFrame } from './window/confineFrame.ts'

const text = (value: unknown) => (value == null ? '' : String(value))
const textOrNothing = (value: unknown) => (value === undefined ? [] : [text(value)])

/** Requests whose arguments are given their type here; all others are sent as the page gave them. */
const outgoing: { [M in BridgeMember]?: (...args: unknown[]) => unknown[] } = {
  roomLeave: reason => (typeof reason === 'string' ? [reason] : []),
  loadKeys: account => [text(account)],
  saveKeys: (account, blob) => [text(account), blob],
  clearKeys: account => [text(account)],
  vaultClipboardClear: value => [text(value)],
  vaultProtect: on => [Boolean(on)],
  setUnsaved: (on, what) => [Boolean(on), text(what)],
  download: (url, name) => [text(url), text(name)],
  pageDownload: address => [text(address)],
  captureScreen: mode => [text(mode ?? 'selection')],
  appearance: textOrNothing,
  screenshotCopyPref: on => (on === undefined ? [] : [Boolean(on)]),
  shellSettings: patch => (patch === undefined ? [] : [patch]),
  saveAs: (url, name) => [text(url), text(name)],
  copyImage: url => [text(url)],
  artifactStage: (html, title, secret) => [text(html), text(title), text(secret)],
  artifactRelease: token => [text(token)],
  updates: checkNow => [Boolean(checkNow)],
  reportError: error => {
    const { message, stack } = (error ?? {}) as { message?: unknown; stack?: unknown }
    return [{ message: text(message), stack: text(stack) }]
  },
}

const incoming: { [M in BridgeMember]?: (value: unknown) => unknown } = {
  onRoomClosed: reason => (typeof reason === 'string' ? reason : null),
  onVaultLock: text,
  onCommand: text,
  onOpenConversation: text,
  onMeetingClosed: () => undefined,
  onDeepLink: text,
}

function request(member: BridgeMember) {
  const convert = outgoing[member]
  return (...args: unknown[]) =>
    ipcRenderer.invoke(BRIDGE_MEMBERS[member], ...(convert ? convert(...args) : args)).catch((error: Error) => {
      // The platform puts the channel's name before the handler's text, which pages show to the person.
      throw new Error(error.message.replace(/^Error invoking remote method '[^']*': (\w*Error: )?/, ''))
    })
}

function subscription(member: BridgeMember) {
  const convert = incoming[member]
  return (handler: (value: unknown) => void) => {
    const listener = (_event: unknown, value: unknown) => handler(convert ? convert(value) : value)
    ipcRenderer.on(BRIDGE_MEMBERS[member], listener)
    return () => void ipcRenderer.removeListener(BRIDGE_MEMBERS[member], listener)
  }
}

function exposeBridge(): void {
  const members = Object.keys(BRIDGE_MEMBERS) as BridgeMember[]
  contextBridge.exposeInMainWorld('zelto', {
    apiOrigin: APP_ORIGIN,
    platform: process.platform,
    ...Object.fromEntries(
      members.map(member => [member, member.startsWith('on') ? subscription(member) : request(member)]),
    ),
  })
}

if (window.top === window) exposeBridge()
else contextBridge.executeInMainWorld({ func: confineFrame })
