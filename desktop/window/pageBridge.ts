/** The desktop process's end of the bridge: no handler runs before its caller is known to be a page of ours. */
import type { BridgeCalls } from '../../common/bridge.ts'
import type { BridgeEvent, PlatformIpc, PlatformSession, WebContents } from '../platform.ts'
import { permissionAllowed, roomPageAllowed, trustedRenderer } from './pageTrust.ts'

/** What a page may pass is unknown until the handler has looked at it. */
export type Handler<C extends keyof BridgeCalls> = (
  ...args: unknown[]
) => ReturnType<BridgeCalls[C]> | Promise<ReturnType<BridgeCalls[C]>>

export type Handle = <C extends keyof BridgeCalls>(channel: C, handler: Handler<C>, alsoRoom?: boolean) => void

export function createPageBridge(options: {
  ipcMain: PlatformIpc
  chat: { owns(contents: WebContents | null): boolean }
  room: { owns(contents: WebContents | null): boolean }
  devServer: string | null
}) {
  const { ipcMain, chat, room, devServer } = options

  /** The page of ours that shows `url` in these contents; null for everything else. */
  function pageAt(contents: WebContents | null, url: string): 'chat' | 'room' | null {
    if (chat.owns(contents)) return trustedRenderer(url, devServer) ? 'chat' : null
    return room.owns(contents) && roomPageAllowed(url, devServer) ? 'room' : null
  }

  /** Frames within a page hold foreign content: a mail, an artifact, a document. */
  function caller({ sender, senderFrame }: BridgeEvent): 'chat' | 'room' | null {
    return senderFrame !== null && senderFrame === sender.mainFrame ? pageAt(sender, senderFrame.url) : null
  }

  const handle: Handle = (channel, handler, alsoRoom = false) =>
    ipcMain.handle(channel, (event, ...args) => {
      const page = caller(event)
      if (page !== 'chat' && !(alsoRoom && page === 'room')) throw new Error('Untrusted desktop request')
      return handler(...args)
    })

  return {
    handle,
    guardPermissions(session: PlatformSession): void {
      session.setPermissionRequestHandler((contents, permission, answer, { isMainFrame }) => {
        // Frames within a page hold foreign content, which has no business with the screen.
        const isFrame = permission === 'display-capture' && !isMainFrame
        answer(!isFrame && permissionAllowed(pageAt(contents, contents.getURL()), permission))
      })
      session.setPermissionCheckHandler((contents, permission, origin, { requestingUrl }) =>
        permissionAllowed(pageAt(contents, requestingUrl || origin || (contents?.getURL() ?? '')), permission),
      )
    },
  }
}
