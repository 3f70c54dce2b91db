/** Every request that pages may make of the desktop process, with who answers it. */
import type { BuildInfo } from '../common/records.ts'
import type { Accounts } from './accounts/accounts.ts'
import type { ArtifactTools } from './artifactTools.ts'
import type { Attachments } from './attachments.ts'
import type { Screenshots } from './capture/screenshots.ts'
import type { Log } from './diagnostics/diagnostics.ts'
import type { Support } from './diagnostics/support.ts'
import { answerUpdates, type Updates } from './diagnostics/updates.ts'
import type { LinkedFolder } from './drive/linkedFolder.ts'
import type { MoteWindow } from './meetings/moteWindow.ts'
import type { RoomWindow } from './meetings/roomWindow.ts'
import type { Platform } from './platform.ts'
import { environmentKey } from './policy.ts'
import type { Portal } from './portal/portal.ts'
import type { LentFiles } from './proxy/lentFiles.ts'
import { normalizeAppearance } from './settings/appearance.ts'
import { copiesScreenshots, type PreferenceStore } from './settings/preferences.ts'
import type { ShellSettingsKeeper } from './settings/shellSettings.ts'
import type { Notifications, NotificationNews } from './system/notifications.ts'
import { shareLink } from './system/share.ts'
import type { Vault } from './system/vault.ts'
import type { WallScreen } from './system/wallScreen.ts'
import type { MainWindow } from './window/mainWindow.ts'
import type { Handle } from './window/pageBridge.ts'
import type { DeepLinkQueue, PageQueue } from './window/pageQueue.ts'
import type { Unsaved } from './window/unsaved.ts'

/** The answer of a request that has nothing else to tell. */
const done = true as const

export function registerChannels(
  handle: Handle,
  options: {
    accounts: Accounts
    attachments: Attachments
    build: BuildInfo
    chat: Pick<MainWindow, 'send' | 'window'>
    controllers: {
      artifacts: Pick<ArtifactTools, 'connectKiro'>
      linkedFolder: Pick<LinkedFolder, 'status'>
      portal: Portal
      meeting: MoteWindow
      room: RoomWindow
      screenshots: Screenshots
      updates: Updates
      wallScreen: WallScreen
    }
    deepLinks: DeepLinkQueue
    lentFiles: LentFiles
    log: Log
    news: PageQueue<NotificationNews>
    notifications: Notifications
    platform: Platform
    preferences: PreferenceStore
    settings: ShellSettingsKeeper
    showBadge: (count: unknown) => void
    support: Support
    unsaved: Unsaved
    vault: Vault
  },
): void {
  const { accounts, attachments, build, chat, controllers, deepLinks, lentFiles, log, news, notifications } = options
  const { platform, preferences, settings, showBadge, support, unsaved, vault } = options
  const { state, session, keys, browserSignIn } = accounts
  const { artifacts, linkedFolder, meeting, portal, room, screenshots, updates, wallScreen } = controllers

  handle('zelto:session:load', () => session.load())
  handle('zelto:session:save', record => session.save(record))
  handle('zelto:session:clear', () => session.clear())
  handle('zelto:setUpstream', baseUrl => {
    environmentKey(baseUrl)
    state.upstream = baseUrl as string
    return done
  })
  handle('zelto:signIn', baseUrl => browserSignIn.start(baseUrl as string))

  handle('zelto:e2ee:load', account => keys.load(account))
  handle('zelto:e2ee:save', (account, blob) => keys.save(account, blob))
  handle('zelto:e2ee:clear', async account => {
    await keys.clear(account)
    return done
  })

  handle('zelto:marivent:mount', bounds => portal.mount(bounds))
  handle('zelto:marivent:resize', bounds => portal.resize(bounds))
  handle('zelto:marivent:close', () => portal.close())
  handle('zelto:marivent:signIn', () => portal.signIn())

  handle('zelto:mote:open', address => meeting.open(address))
  handle('zelto:room:open', seat => {
    // It has a microphone of its own, and nobody shall be heard in two meetings.
    meeting.close()
    return room.open(seat)
  })
  handle('zelto:room:close', () => {
    room.close()
    return done
  })
  handle('zelto:room:handoff', () => room.handoff(), true)
  handle(
    'zelto:room:leave',
    reason => {
      room.close(typeof reason === 'string' ? reason : undefined)
      return done
    },
    true,
  )
  handle('zelto:artifact:connectKiro', () => artifacts.connectKiro())
  handle('zelto:tv:follow', device => {
    wallScreen.follow(device)
    return done
  })
  handle('zelto:drive:linkedFolder', () => linkedFolder.status())

  handle('zelto:notify', notification => notifications.show(notification))
  handle('zelto:notification:dismiss', id => {
    notifications.dismiss(id)
    return done
  })
  handle('zelto:notification:settings', () => notifications.openSettings())
  handle('zelto:unsaved', (on, what) => {
    unsaved.set(on, what)
    return done
  })
  handle('zelto:badge', count => {
    showBadge(count)
    return done
  })
  handle('zelto:share', url => chat.window() !== null && shareLink(platform, url))

  handle('zelto:deeplink:ready', () => {
    news.attach(({ event, value }) => chat.send(event, value))
    return deepLinks.attach(link => chat.send('zelto:deeplink', link))
  })

  handle('zelto:download', (url, name) => attachments.downloadAttachment(text(url), text(name)))
  handle('zelto:download:page', address => attachments.pageDownload(text(address)))
  handle('zelto:saveAs', (url, name) => attachments.saveAttachmentAs(text(url), text(name)))
  handle('zelto:copyImage', url => attachments.copyAttachmentImage(text(url)))

  handle('zelto:file:lend', (file, lastModified) => lentFiles.lend(file, lastModified))
  handle('zelto:file:takeBack', token => {
    lentFiles.takeBack(token)
    return done
  })

  handle('zelto:vault:canUnlock', () => vault.canUnlock())
  handle('zelto:vault:unlock', () => vault.unlock())
  handle('zelto:vault:clipboardClear', copied => vault.clearClipboard(copied))
  handle('zelto:vault:protect', on => {
    vault.protect(on)
    return done
  })

  handle('zelto:screenshot:capture', mode => screenshots.capture(mode))
  handle('zelto:screenshot:settings', () => screenshots.openSettings())

  handle('zelto:appearance', value =>
    typeof value === 'string' ? settings.setAppearance(value) : normalizeAppearance(preferences.current.appearance),
  )
  handle('zelto:screenshot:copyPref', on => {
    if (typeof on === 'boolean') preferences.save('screenshotToClipboard', on)
    return copiesScreenshots(preferences.current)
  })
  handle('zelto:shell', patch => settings.apply(patch))
  handle('zelto:diagnostics:copy', async () => {
    await support.copyDiagnostics()
    return done
  })
  handle('zelto:logs:show', () => {
    support.showLogFolder()
    return done
  })

  handle('zelto:build', () => build)
  handle('zelto:updates', (...args) => answerUpdates(args, { ...updates, packaged: build.packaged }))
  handle(
    'zelto:diagnostics:error',
    error => {
      const { message, stack } = (error ?? {}) as { message?: unknown; stack?: unknown }
      log('error', `renderer boundary: ${String(message).slice(0, 1000)} ${String(stack).slice(0, 3000)}`)
      return done
    },
    true,
  )
}

const text = (value: unknown) => (value == null ? '' : String(value))
