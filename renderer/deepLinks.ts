/** Links into the app, from the system and from its own pages: what each of them opens. */
import { sameEnvironment } from '../chat-core/api/environments.ts'
import { meetingLink } from '../chat-core/api/meetings.ts'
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
import { classifyLink } from '../common/links.ts'

export type LinkTarget =
  | { kind: 'invite'; link: string }
  /** Nobody is signed in yet whose link it could be. */
  | { kind: 'later' }
  | { kind: 'settings'; section?: string }
  | { kind: 'artifact'; fileId: string }
  | { kind: 'file'; fileId: string }
  | { kind: 'conversation'; ref: ConversationRef; seq?: number }
  /** `guestLink`: where a browser lets in whoever can't come by their account. */
  | { kind: 'meeting'; code: string; guestLink: string }
  | { kind: 'nothing' }

/** `baseUrl` is the environment of the open account; null while there is none. */
export function readDeepLink(link: string, baseUrl: string | null): LinkTarget {
  if (isInvitation(link)) return { kind: 'invite', link }
  if (baseUrl === null) return { kind: 'later' }
  const settings = parseSettingsLink(link)
  if (settings) return { kind: 'settings', ...settings }
  const artifactId = parseArtifactLink(link, baseUrl)
  if (artifactId) return { kind: 'artifact', fileId: artifactId }
  const fileId = parseFileLink(link, baseUrl)
  if (fileId) return { kind: 'file', fileId }
  const conversation = parseConversationLink(link, baseUrl)
  if (conversation) return { kind: 'conversation', ...conversation }
  const isElsewhere = link.startsWith('https:') && !sameEnvironment(link, baseUrl)
  const code = isElsewhere ? null : meetingCodeFromText(link)
  if (!code) return { kind: 'nothing' }
  const [invitation = ''] = /#i=.+/.exec(link) ?? []
  return { kind: 'meeting', code, guestLink: meetingLink(baseUrl, code) + invitation }
}

function isInvitation(link: string): boolean {
  try {
    parseGroupInviteLink(link)
    return true
  } catch {
    return false
  }
}

type LinkStores = Pick<
  Stores,
  'artifactGenerator' | 'artifactWriting' | 'artifacts' | 'capabilities' | 'chat' | 'drive' | 'meetings' | 'messageActions'
    | 'shell'
>

/** Opens a link that was pressed in the app. Answers false when nothing here can show it. */
export function openInApp(stores: LinkStores, link: string): boolean {
  const known = classifyLink(link)
  return known.kind === 'app' && openTarget(stores, targetOf(stores, known.url))
}

/** Answers a function that opens links. Those that come before somebody is signed in wait, in their order. */
export function createLinkOpener(stores: LinkStores) {
  const { chat } = stores
  let waiting: string[] = []

  function open(link: string): void {
    const target = targetOf(stores, link)
    if (target.kind === 'later') waiting.push(link)
    else openTarget(stores, target)
  }

  const stop = chat.subscribe(({ status, session }) => {
    if (waiting.length === 0 || status !== 'ready' || !session) return
    const links = waiting
    waiting = []
    links.forEach(open)
  })
  return { open, stop }
}

function targetOf({ capabilities, chat }: LinkStores, link: string): LinkTarget {
  const { status, session } = chat.getState()
  const target = readDeepLink(link, status === 'ready' && session ? session.baseUrl : null)
  const needsDrive = target.kind === 'artifact' || target.kind === 'file'
  return needsDrive && capabilities.getState().drive === false ? { kind: 'nothing' } : target
}

function openTarget(stores: LinkStores, target: LinkTarget): boolean {
  const { chat, meetings, messageActions, shell } = stores
  switch (target.kind) {
    case 'invite':
    case 'settings':
      shell.getState().show(target)
      return true
    case 'artifact':
      openArtifact(stores, target.fileId)
      return true
    case 'file':
      openDriveFile(stores, target.fileId)
      return true
    case 'conversation':
      void (target.seq
        ? messageActions.jumpToMessage(target.ref, target.seq)
        : chat.getState().openConversation(target.ref))
      return true
    case 'meeting':
      meetings.getState().stage({ code: target.code, guestLink: target.guestLink })
      return true
    case 'later':
    case 'nothing':
      return false
  }
}
