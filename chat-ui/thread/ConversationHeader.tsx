/*
 * Draws the top of an open conversation: its title and status, which lead to the details, and
 * buttons for handling, search, calls and the menu. What it shows comes from the conversation's
 * row and the chat store, while presses go out to the shell, the thread's overlays or the meeting
 * and conversation actions. `Status` subscribes to typing and connection by itself and falls back
 * on `statusOf`, a plain function that works out the resting text from the conversation alone.
 */
import { useStore } from 'zustand'
import type { Conversation, ConversationRef } from '../../chat-core/api/types.ts'
import { handlingLabel, isPortalConversation } from '../../chat-core/chat/handling.ts'
import { otherParticipant } from '../../chat-core/chat/titles.ts'
import { isSecureConversation } from '../../chat-core/secure/conversations.ts'
import { guestBadge } from '../../chat-core/text/guests.ts'
import { displayNameFromEmail, typingLine } from '../../chat-core/text/names.ts'
import { Icon } from '../icons/index.ts'
import { IconButton, PillButton, Pressable, PrimaryPillButton, splitWidth, Text, useWindowSize } from '../kit/index.ts'
import { ConversationAvatar } from '../people/ConversationAvatar.tsx'
import { useOpenRow } from '../shell/openRow.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './ConversationHeader.module.css'

/** Who the open conversation is with, what goes on there, and the way to everything else about it. */
export function ConversationHeader({ conversation: ref, onBack }: { conversation: ConversationRef; onBack?: () => void }) {
  const { calls, conversationActions, meetingFlows, shell, threadOverlays } = useStores()
  const { width } = useWindowSize()
  const me = useChat(state => state.me)
  const conversation = useOpenRow(ref)
  const starting = useStore(calls, state => state.starting)
  // Has to stay below the hooks, which React needs in the same order in every render. The empty
  // header stands in until there is a row.
  if (!conversation) return <header className={styles.header} />

  const { appearance, kind } = conversation
  // Read without subscribing: the header needs the function, and shouldn't be drawn again whenever
  // an overlay opens or closes.
  const { show } = shell.getState()
  const isDirect = kind === 'direct'
  // A meeting may be starting in another conversation. Comparing the refs keeps the busy mark off
  // these buttons then, and the kind decides which of the two gets it.
  const startingHere = starting?.ref === ref ? starting.kind : null
  const title = conversation.display_title || conversation.title || 'Samtale'
  const other = otherParticipant(conversation, me)
  const badge = guestBadge(conversation)
  // Null for anything but a portal conversation, which also leaves out the handling button further
  // down.
  const handling = isPortalConversation(conversation) ? handlingLabel(conversation, me) : null
  // The choice is between two component types, so when `mine` changes React replaces the button
  // instead of updating it. Both get the same props.
  const HandlingButton = handling?.mine ? PillButton : PrimaryPillButton
  return (
    <header className={styles.header}>
      {onBack && <IconButton icon="back" label="Tilbake" size={40} onPress={onBack} />}
      <h1 className={styles.title}>
        <Pressable
          className={styles.details}
          aria-label={`${title} — samtaledetaljer`}
          onPress={() => (isDirect
            ? show({ kind: 'contactCard', email: other?.member_email ?? me })
            : show({ kind: 'group', conversation: ref }))}
        >
          <ConversationAvatar conversation={conversation} size={38} />
          <span className={styles.lines}>
            <span className={styles.line}>
              {isSecureConversation(conversation) && <Icon name="lock" size={14} />}
              <Text lines={1} weight="600">{title}</Text>
            </span>
            <span className={styles.line}>
              {badge && <span className={styles.badge}>{badge}</span>}
              <Status conversation={conversation} />
            </span>
            {appearance?.banner && <Text lines={1} size="meta" tone="muted">{appearance.banner}</Text>}
          </span>
        </Pressable>
      </h1>
      {handling && (
        <HandlingButton
          label={handling.actionLabel}
          small
          onPress={() => void conversationActions.setConversationHandling(ref, handling.action)}
        />
      )}
      <IconButton
        icon="search"
        label="Søk i samtalen"
        size={40}
        onPress={() => threadOverlays.getState().show({ kind: 'search' })}
      />
      {isDirect && (
        <IconButton
          icon="call"
          label="Ring"
          size={40}
          busy={startingHere === 'audio'}
          onPress={() => void meetingFlows.startMeeting(ref, 'audio')}
        />
      )}
      <IconButton
        icon="video"
        label={isDirect ? 'Videosamtale' : 'Start møte'}
        size={40}
        busy={startingHere === 'video'}
        onPress={() => void meetingFlows.startMeeting(ref, 'video')}
      />
      {width >= splitWidth && (
        <IconButton
          icon="more"
          label="Flere valg for samtalen"
          size={40}
          aria-haspopup="menu"
          onPress={({ anchor }) => show({ kind: 'conversationMenu', conversation: ref, anchor })}
        />
      )}
    </header>
  )
}

/** Apart from the header, since it changes with every pause in somebody's typing. */
function Status({ conversation }: { conversation: Conversation }) {
  const me = useChat(state => state.me)
  const connected = useChat(state => state.connected)
  // The selector returns a finished string rather than a list. A new array on each call would
  // count as a change every time, whereas equal strings don't draw the line again.
  const typing = useChat(state =>
    typingLine((state.thread?.typing ?? []).map(member => displayNameFromEmail(member.member_email))))
  // Typing counts only while connected, since the last known typists may be out of date without a
  // connection. The text below follows the same order: connection first, then typing, then the
  // resting status.
  const isTyping = connected && typing !== ''
  return (
    <Text lines={1} size="meta" tone={isTyping ? 'accent' : 'muted'} weight={isTyping ? '500' : undefined}>
      {connected ? typing || statusOf(conversation, me) : 'kobler til…'}
    </Text>
  )
}

/**
 * The first match wins: a portal conversation shows its handling whatever its kind, a direct one
 * shows presence, and everything else is counted as a group.
 */
export function statusOf(conversation: Conversation, me: string): string {
  const isSecure = isSecureConversation(conversation)
  if (isPortalConversation(conversation)) return `Kundechat · ${handlingLabel(conversation, me).label}`
  if (conversation.kind === 'direct') {
    const presence = otherParticipant(conversation, me)?.online ? 'pålogget' : 'sist sett nylig'
    return isSecure ? `ende-til-ende-kryptert · ${presence}` : presence
  }
  // The reader is taken out here and added back as the 1 below, so the total is right whether or
  // not the list includes them. With no participants at all it says 1 and 0.
  const others = (conversation.participants ?? []).filter(member => member.member_email !== me)
  // Whoever has left a secure group reads nothing there any more, and must not seem to.
  const counted = isSecure ? others.filter(member => !member.left_at) : others
  // The online count leaves the reader out. With two others, both online, this gives `3 deltakere
  // · 2 pålogget`.
  return `${counted.length + 1} deltakere · ${counted.filter(member => member.online).length} pålogget`
}
