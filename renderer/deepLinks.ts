/** Links into the app, from the system and from its own pages: what each of them opens. */
import { parseConversationLink } from '../chat-core/api/refs.ts'
import type { ConversationRef } from '../chat-core/api/types.ts'
import { parseArtifactLink } from '../chat-core/artifacts/links.ts'
import { openArtifact } from '../chat-core/artifacts/showing.ts'
import { parseFileLink } from '../chat-core/drive/links.ts'
import { openDriveFile } from '../chat-core/drive/opening.ts'
import { parseGroupInviteLink } from '../chat-core/invitations/groupInvite.ts'
import { parseSettingsLink } from '../chat-core/shell/settingsLink.ts'
import { meetingCodeFromText } from '../chat-core/text/meetingCode.ts'
import type { Stores } from '../chat-ui/stores.tsx'

export type LinkTarget =
  | { kind: 'invitation' }
  /** Nobody is signed in yet whose link it could be. */
  | { kind: 'later' }
  | { kind: 'settings'; section?: string }
  | { kind: 'artifact'; fileId: string }
  | { kind: 'file'; fileId: string }
  | { kind: 'conversation'; ref: ConversationRef; seq?: number }
  | { kind: 'meeting'; code: string }
  | { kind: 'nothing' }

/** `baseUrl` is the environment of the open account; null while there is none. */
export function readDeepLink(link: string, baseUrl: string | null): LinkTarget {
  if (isInvitation(link)) return { kind: 'invitation' }
  if (baseUrl === null) return { kind: 'later' }
  const settings = parseSettingsLink(link)
  if (settings) return { kind: 'settings', ...settings }
  const artifactId = parseArtifactLink(link, baseUrl)
  if (artifactId) return { kind: 'artifact', fileId: artifactId }
  const fileId = parseFileLink(link, baseUrl)
  if (fileId) return { kind: 'file', fileId }
  const conversation = parseConversationLink(link, baseUrl)
  if (conversation) return { kind: 'conversation', ...conversation }
  const code = meetingCodeFromText(link)
  return code ? { kind: 'meeting', code } : { kind: 'nothing' }
}

function isInvitation(link: string): boolean {
  try {
    parseGroupInviteLink(link)
    return true
  } catch {
    return false
  }
}

/** Answers a function that opens links. Those that come before somebody is signed in wait, in their order. */
export function createLinkOpener(stores: Pick<Stores, 'artifacts' | 'chat' | 'drive' | 'meetings' | 'messageActions' | 'shell'>) {
  const { chat, meetings, messageActions, shell } = stores
  let waiting: string[] = []

  function open(link: string): void {
    const { status, session } = chat.getState()
    const target = readDeepLink(link, status === 'ready' && session ? session.baseUrl : null)
    switch (target.kind) {
      case 'later':
        waiting.push(link)
        return
      case 'invitation':
        return shell.getState().show({ kind: 'invite', link })
      case 'settings':
        return shell.getState().show(target)
      case 'artifact':
        return openArtifact(stores, target.fileId)
      case 'file':
        return openDriveFile(stores, target.fileId)
      case 'conversation':
        void (target.seq
          ? messageActions.jumpToMessage(target.ref, target.seq)
          : chat.getState().openConversation(target.ref))
        return
      case 'meeting':
        return meetings.getState().stage({ code: target.code })
      case 'nothing':
    }
  }

  const stop = chat.subscribe(({ status, session }) => {
    if (waiting.length === 0 || status !== 'ready' || !session) return
    const links = waiting
    waiting = []
    links.forEach(open)
  })
  return { open, stop }
}
