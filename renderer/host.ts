/** What the desktop process offers, in the shapes that the app expects of any host. The page also runs without it. */
import { memorySessionStorage } from '../chat-core/api/accounts.ts'
import type { Environment } from '../chat-core/api/environments.ts'
import type { Session, SessionStorage } from '../chat-core/api/types.ts'
import type { LendFile } from '../chat-core/drive/resumableUpload.ts'
import { KeysNotSaved, memoryKeyStorage, type KeyStorage } from '../chat-core/secure/keyFile.ts'
import type { Place } from '../chat-core/text/place.ts'
import { newUuid } from '../chat-core/uuid.ts'
import type { Host } from '../chat-ui/host.tsx'
import type { DesktopBridge } from '../common/bridge.ts'
import type { UnsavedThing } from '../common/records.ts'
import { ENVIRONMENTS, LINK_SCHEME, type EnvironmentKey } from '../common/settings.ts'
import { recordScreen } from './screenRecorder.ts'
import { createSecretCopy } from './vault.ts'

declare global {
  interface Window {
    zelto?: DesktopBridge
  }
}

export function getDesktopBridge(): DesktopBridge | null {
  return window.zelto ?? null
}

/** Where the calls of a session of this environment go: through the desktop process when there is one. */
export function envApiOrigin(baseUrl: string): string {
  const bridge = getDesktopBridge()
  if (!bridge) return baseUrl
  const key = (Object.keys(ENVIRONMENTS) as EnvironmentKey[]).find(name => ENVIRONMENTS[name] === baseUrl)
  if (!key) throw new Error('Ukjent Zelto-miljø')
  return `${bridge.apiOrigin}/env/${key}`
}

export function buildSignedInSession(environment: Environment, me: string, cookie: string): Session {
  const { baseUrl } = environment
  return { baseUrl, apiOrigin: envApiOrigin(baseUrl), cookie, me, company: '', createdAt: new Date().toISOString() }
}

export function bridgeSessionStorage(): SessionStorage {
  const bridge = getDesktopBridge()
  if (!bridge) return memorySessionStorage()
  return {
    load: async () => (await bridge.loadSession()) ?? null,
    async save(session) {
      // The desktop process reads what it gets as unknown and builds its own record from it.
      const saved = await bridge.saveSession(session as Parameters<DesktopBridge['saveSession']>[0])
      if (saved !== true) throw new Error('Innloggingen kunne ikke lagres sikkert på denne maskinen.')
    },
    async clear() {
      await bridge.clearSession()
    },
  }
}

export function bridgeKeyStorage(): KeyStorage {
  const bridge = getDesktopBridge()
  if (!bridge) return memoryKeyStorage()
  return {
    load: async account => (await bridge.loadKeys(account)) ?? null,
    async save(account, blob) {
      const saved = await bridge.saveKeys(account, blob)
      if (saved !== true) throw new KeysNotSaved()
    },
    async clear(account) {
      await bridge.clearKeys(account)
    },
  }
}

/** The desktop process reads a picked file itself where its platform can tell where that lies; Electron can't. */
export const lendFile: LendFile = async file => {
  const bridge = getDesktopBridge()
  if (!bridge || !(file instanceof File)) return null
  try {
    const token = await bridge.lendFile(file, file.lastModified)
    return token ? { token, takeBack: () => void bridge.takeFileBack(token) } : null
  } catch {
    return null
  }
}

export function reportCrash(error: Error, componentStack: string): void {
  console.error('[zelto-chat]', error, componentStack)
  getDesktopBridge()
    ?.reportError({ message: error.message, stack: componentStack })
    .catch((failure: unknown) => console.warn('The desktop process could not take the report', failure))
}

/** Has the person asked before the page goes. Answers how to end that. */
export function holdPage(bridge: Pick<DesktopBridge, 'setUnsaved'>, what: UnsavedThing): () => void {
  const refuse = (event: Event) => event.preventDefault()
  const tell = (on: boolean) =>
    void bridge.setUnsaved(on, what).catch((error: unknown) => console.warn('The page is not held', error))
  tell(true)
  // Electron asks the page itself before it loads again.
  window.addEventListener('beforeunload', refuse)
  return () => {
    tell(false)
    window.removeEventListener('beforeunload', refuse)
  }
}

/** `openInApp` answers whether the app itself could show the address. */
export function pageHost(openInApp: (url: string) => boolean): Host {
  const bridge = getDesktopBridge()
  return {
    reportCrash,
    async openLink(url) {
      if (openInApp(url)) return
      if (new URL(url).protocol.startsWith(LINK_SCHEME)) throw new Error('link: only an app could open this, and none does')
      openOutside(url)
    },
    openOutside,
    async openMeetingPage(baseUrl, { code, company, answer }) {
      const query = new URLSearchParams({ ...(code && { code }), ...(company && { client: company }), svar: answer })
      const address = `${baseUrl}/s/mote?${query}`
      if (!bridge) {
        openTab(address)
        return false
      }
      if (!(await bridge.openMeeting(address))) throw new Error('Kunne ikke åpne møtevinduet. Logg inn på nytt.')
      return true
    },
    copyText: text => navigator.clipboard.writeText(text),
    copySecret: createSecretCopy({
      write: text => navigator.clipboard.writeText(text),
      clearIfHolding: async text => (await bridge?.vaultClipboardClear(text)) === true,
      // By `pagehide`, Chromium passes on no call of the page any more.
      onLeave: run => window.addEventListener('beforeunload', run),
      onReturn: run => window.addEventListener('focus', run, { once: true }),
    }),
    shareText,
    findPlace,
    playSound,
    recordScreen,
    ...(bridge && {
      download: (url, name) => bridge.download(url, name),
      holdPage: () => holdPage(bridge, 'entry'),
      saveImage: (url, name) => bridge.saveAs(url, name),
      copyImage: url => bridge.copyImage(url),
      dismissScreenPicker: () => void bridge.dismissScreenPicker(),
      appearance: choice => bridge.appearance(choice),
      shellSettings: changes => bridge.shellSettings(changes),
      buildInfo: () => bridge.build(),
      updates: checkNow => bridge.updates(checkNow),
      async copyDiagnostics() {
        if ((await bridge.copyDiagnostics()) !== true) throw new Error('Kunne ikke kopiere diagnosen.')
      },
      portal: {
        mount: place => bridge.mariventMount(place),
        resize: place => void bridge.mariventResize(place),
        close: () => void bridge.mariventClose(),
        signIn: () => void bridge.mariventSignIn(),
        onState: handler => bridge.onMariventState(handler),
      },
      showLogs: () => void bridge.showLogs(),
      async stagePage(html, title) {
        const secret = newUuid()
        const token = await bridge.artifactStage(html, title, secret)
        return {
          address: `zelto-artifact://${token}/index.html`,
          secret,
          release: () => void bridge.artifactRelease(token),
        }
      },
      connectArtifactAgent: () => bridge.artifactConnectKiro(),
      // Desktops on Linux have no common page for it.
      ...(bridge.platform !== 'linux' && { openNotificationSettings: () => void bridge.notificationSettings() }),
      async testNotification() {
        const shown = await bridge.notify({ title: 'Zelto Chat', body: 'Test av varsler på denne Mac-en' })
        if (shown !== true) throw new Error('Varsler er ikke tilgjengelige. Sjekk systeminnstillingene.')
      },
      // Only a Mac has the tool for it.
      ...(bridge.platform === 'darwin' && {
        captureScreen: mode => bridge.captureScreen(mode),
        openScreenshotSettings: () => void bridge.openScreenshotSettings(),
        screenshotCopyPref: on => bridge.screenshotCopyPref(on),
      }),
    }),
  }
}

/** The desktop process opens the address itself and refuses the window, so a missing one tells nothing. */
const openOutside = (url: string) => void window.open(url, '_blank', 'noopener,noreferrer')

function openTab(address: string): void {
  // With `noopener` the answer would be the same for a tab that was blocked.
  const tab = window.open('', '_blank')
  if (!tab) throw new Error('Nettleseren blokkerte møtevinduet')
  tab.opener = null
  tab.document.head.innerHTML = '<meta name="referrer" content="no-referrer">'
  tab.location.replace(address)
}

async function shareText(text: string): Promise<'shared' | 'copied' | 'dismissed'> {
  // Not every system has it, whatever the types say.
  if (!('share' in navigator)) {
    await (navigator as Navigator).clipboard.writeText(text)
    return 'copied'
  }
  try {
    await navigator.share({ text })
    return 'shared'
  } catch (failure) {
    if (failure instanceof DOMException && failure.name === 'AbortError') return 'dismissed'
    throw failure
  }
}

/** A street is near enough, and so is a minute ago. */
const findPlace = () =>
  new Promise<Place | null>(resolve =>
    navigator.geolocation.getCurrentPosition(
      ({ coords: { latitude: lat, longitude: lon } }) => resolve({ lat, lon, label: '' }),
      () => resolve(null),
      { timeout: 15_000, maximumAge: 60_000 },
    ))

/** Only the system has the standard sound, and silence needs none. */
export function playSound(sound: string | undefined): void {
  if (sound !== 'chime' && sound !== 'pulse') return
  new Audio(`./sounds/${sound}.wav`).play().catch((error: unknown) => console.warn('The sound did not play', error))
}

export type DeviceInfo = { name: string; platform: 'windows' | 'linux' | 'macos' | 'web' }

export function detectDeviceInfo(userAgent = navigator.userAgent, onDesktop = getDesktopBridge() !== null): DeviceInfo {
  const platform = /windows/i.test(userAgent)
    ? 'windows'
    : /linux/i.test(userAgent)
      ? 'linux'
      : onDesktop
        ? 'macos'
        : 'web'
  return { name: `${deviceNames[platform]} · Zelto Chat`, platform }
}

const deviceNames = { windows: 'Windows-PC', linux: 'Linux', macos: 'Mac', web: 'Nettleser' } as const
