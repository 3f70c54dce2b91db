import { createContext, use, type ReactNode } from 'react'
import type { NotificationSound } from '../chat-core/notifications/preferences.ts'
import type { RecordScreen } from '../chat-core/attachments/recording.ts'
import type { OpenMeetingPage } from '../chat-core/meetings/flows.ts'
import type { Place } from '../chat-core/text/place.ts'
import type {
  Appearance, BuildInfo, PortalBounds, PortalState, ScreenshotMode, ScreenshotResult, ShellSettings, UpdateInfo,
} from '../common/records.ts'

/**
 * Whoever gets one calls `release` once, when no frame shows it any more. `secret` is known to the script that speaks for
 * us in the page, and not to the page.
 */
export type StagedPage = { address: string; secret: string; release: () => void }

/** What the machine around the page can do. A member that is missing isn't offered, and its buttons stay away. */
export type Host = {
  /** Writes down that a part of the page failed to draw. */
  reportCrash?: (error: Error, componentStack: string) => void
  /** Hands an address to the system. Rejects when it can't be opened. */
  openLink: (url: string) => Promise<void>
  /** Opens an address in the browser, also when the app could show it. */
  openOutside?: (url: string) => void
  openMeetingPage?: OpenMeetingPage
  /**
   * Something is half-written that is kept nowhere: the person is asked before the page goes. Answers how to say that it
   * is saved, or thrown away.
   */
  holdPage?: () => () => void
  /** Takes the person into a meeting. Without it the list of meetings isn't offered. */
  joinMeeting?: (code: string) => void
  copyText?: (text: string) => Promise<void>
  /** Like `copyText`, and takes it off the clipboard again half a minute later. */
  copySecret?: (text: string) => Promise<void>
  /** Hands a text to the system's way of sharing, or copies it where there is none. */
  shareText?: (text: string) => Promise<'shared' | 'copied' | 'dismissed'>
  /** Puts a file into the folder for downloads. Answers false when the person or the machine refused. */
  download?: (url: string, name: string) => Promise<boolean>
  /** Asks where to put an image. The machine itself tells when it couldn't. */
  saveImage?: (url: string, name: string) => Promise<boolean>
  /** Puts the picture itself on the clipboard. Answers false when that failed. */
  copyImage?: (url: string) => Promise<boolean>
  /** Where the machine is. Answers null when it can't tell, or may not. */
  findPlace?: () => Promise<Place | null>
  /** Takes back the question which screen to share. */
  dismissScreenPicker?: () => void
  /** Takes a picture of the screen, with the window out of the way. */
  captureScreen?: (mode: ScreenshotMode) => Promise<ScreenshotResult>
  portal?: PortalHost
  /** Records the screen, or a part of it that the person chooses. */
  recordScreen?: RecordScreen
  /** Opens the system's page on who may see the screen. */
  openScreenshotSettings?: () => void
  /** Whether pictures of the screen also go to the clipboard; given a value, it sets that first. */
  screenshotCopyPref?: (on?: boolean) => Promise<boolean>
  /** Light, dark or as the system. Given a choice, it sets that first; answers what holds. */
  appearance?: (choice?: Appearance) => Promise<Appearance>
  /** The settings of the window and the machine. Makes the changes first, if any; answers what holds. */
  shellSettings?: (changes?: Partial<ShellSettings>) => Promise<ShellSettings>
  buildInfo?: () => Promise<BuildInfo>
  /** What is known of new versions; asks for them first when told to. */
  updates?: (checkNow: boolean) => Promise<UpdateInfo>
  /** Puts version and latest log lines on the clipboard, without names and secrets. */
  copyDiagnostics?: () => Promise<void>
  showLogs?: () => void
  /** Opens the system's page on the notifications of this app. */
  openNotificationSettings?: () => void
  /** Shows a notification as the system does. */
  testNotification?: () => Promise<void>
  playSound?: (sound: NotificationSound) => void
  /** Gives a stranger's page an address of its own, for a frame. Without it the frame gets the text itself. */
  stagePage?: (html: string, title: string) => Promise<StagedPage>
  /** Lets an agent program on this machine work on the pages of the open account. Answers the name to choose there. */
  connectArtifactAgent?: () => Promise<{ name: string }>
}

/** Lays the partner's portal over a place in the window, given in pixels of the page. */
export type PortalHost = {
  mount: (place: PortalBounds) => Promise<PortalState>
  resize: (place: PortalBounds) => void
  close: () => void
  /** Opens the portal's login in the browser. What comes of it is told as a state. */
  signIn: () => void
  onState: (handler: (state: PortalState) => void) => () => void
}

const HostContext = createContext<Host | null>(null)

export function HostProvider({ host, children }: { host: Host; children: ReactNode }) {
  return <HostContext value={host}>{children}</HostContext>
}

export function useHost(): Host {
  const host = use(HostContext)
  if (!host) throw new Error('No host above this component')
  return host
}
