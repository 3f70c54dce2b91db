/*
 * Draws the home page from one digest of the conversations. The digest is computed at the top and
 * decides between the checklist for a new user and the ordinary home, whose parts receive it as a
 * prop: the away card, the conversations to resume and the counters of what waits. Presses go back
 * to the stores, either to open a conversation or to switch tab or show an overlay. Parts with
 * nothing to tell are left out together with their headings.
 */
import { useMemo } from 'react'
import type { Conversation } from '../../chat-core/api/types.ts'
import { buildUnreadDigest, draftTextOf, type UnreadDigest } from '../../chat-core/assistant/digest.ts'
import { isPortalConversation } from '../../chat-core/chat/handling.ts'
import { conversationTitle } from '../../chat-core/chat/titles.ts'
import type { TabKey } from '../../chat-core/shell/menu.ts'
import { formatListTime, greetingFor, todayLabel } from '../../chat-core/text/dates.ts'
import { messagePreviewText } from '../../chat-core/text/markup.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { type IconName } from '../icons/index.ts'
import { IconTile, Pressable, Row, ScrollArea, SectionHeader, Text, useStill } from '../kit/index.ts'
import { ConversationAvatar } from '../people/ConversationAvatar.tsx'
import { useBadges, useNavigation } from '../shell/navigation.ts'
import { useChat, useStores } from '../stores.tsx'
import { useHour, useToday } from '../useToday.ts'
import { AwaySummaryCard } from './AwaySummaryCard.tsx'
import { FirstRunChecklist } from './FirstRunChecklist.tsx'
import { HomeFooter } from './HomeFooter.tsx'
import styles from './HomeScreen.module.css'

/** Stands beside the conversation list while no conversation is open: what happened, and what to do next. */
export function HomeScreen() {
  const conversations = useStill(useChat(state => state.conversations))
  const me = useChat(state => state.me)
  const isKnown = useChat(state => !state.stale)
  // Goes through the conversations again only when the list or the user changes, not on each
  // render. This relies on the list keeping its identity while it is unchanged.
  const digest = useMemo(() => buildUnreadDigest(conversations, me), [conversations, me])
  return (
    <ScrollArea className={styles.screen}>
      <div className={styles.panel}>
        {/* Until the server has told of all conversations, none of them may have a message. */}
        {digest.firstRun && isKnown ? <FirstRunChecklist /> : <Home digest={digest} />}
      </div>
    </ScrollArea>
  )
}

/**
 * The away card needs at least one unread message and the resume section at least one row, so on a
 * quiet day the greeting, the actions and the footer are what remains.
 */
function Home({ digest }: { digest: UnreadDigest }) {
  const { chat } = useStores()
  const me = useChat(state => state.me)
  // May be undefined when the chosen slug is not in the list. The line under the greeting filters
  // it out before joining, so the date then stands without a trailing dot.
  const company = useChat(state => state.companies.find(({ slug }) => slug === state.company)?.name)
  const now = useHour()
  // Shared by the resume rows and the counters, so both open a conversation in the same way.
  // `void` drops the result, as nothing here waits for the opening to finish.
  const open = (row: Conversation) => void chat.getState().openConversation(row.conversation_id)
  return (
    <>
      <header>
        <Text as="h1" size="pageTitle">{greetingFor(displayNameFromEmail(me), now)}</Text>
        <Text as="p" tone="muted">{[todayLabel(now), company].filter(Boolean).join(' · ')}</Text>
      </header>
      {digest.unreadTotal > 0 && <AwaySummaryCard digest={digest} />}
      <Actions />
      {digest.resume.length > 0 && (
        <section>
          <SectionHeader label="Fortsett der du slapp" />
          {digest.resume.map(row => (
            <ResumeRow key={row.conversation_id} conversation={row} onPress={() => open(row)} />
          ))}
        </section>
      )}
      <Waiting digest={digest} onOpen={open} />
      <HomeFooter />
    </>
  )
}

/**
 * New message and search are offered to everybody; the meeting and assistant cards appear only
 * when the navigation has their tab, because pressing them switches to it.
 */
function Actions() {
  const { shell } = useStores()
  const { tabs } = useNavigation()
  // Reads the actions once without subscribing, which is enough because no changing state of the
  // shell is shown here.
  const { openSearch, setTab, show } = shell.getState()
  const hasTab = (key: TabKey) => tabs.some(({ tab }) => tab === key)
  return (
    <Row wrap gap="sm">
      <HomeActionCard icon="compose" label="Ny melding" hint="⌘N" onPress={() => show({ kind: 'newMessage' })} />
      <HomeActionCard icon="search" label="Søk" hint="⌘K" onPress={openSearch} />
      {hasTab('meet') && (
        <HomeActionCard icon="meet" label="Start et møte" hint="Nuvra Møte" onPress={() => setTab('meet')} />
      )}
      {hasTab('nuvra') && (
        <HomeActionCard icon="nuvra" label="Spør Nuvra" hint="Ett spørsmål" onPress={() => setTab('nuvra')} />
      )}
    </Row>
  )
}

/**
 * The spoken label joins label and hint, as in 'Søk · ⌘K', since an aria-label replaces the text
 * inside. Both texts are cut to one line.
 */
function HomeActionCard({ icon, label, hint, onPress }: {
  icon: IconName
  label: string
  hint: string
  onPress: () => void
}) {
  return (
    <Pressable className={styles.action} aria-label={`${label} · ${hint}`} onPress={onPress}>
      <IconTile icon={icon} size={28} iconSize={18} />
      <Text lines={1} weight="600">{label}</Text>
      <Text lines={1} size="meta" tone="muted">{hint}</Text>
    </Pressable>
  )
}

/**
 * A draft takes the place of the last message in the second line and is also named in the spoken
 * label, because the label hides the visible text from a screen reader.
 */
function ResumeRow({ conversation, onPress }: { conversation: Conversation; onPress: () => void }) {
  const me = useChat(state => state.me)
  const today = useToday()
  const title = conversationTitle(conversation, me)
  const draft = draftTextOf(conversation)
  // Compares without regard to case, so an address written with other capitals still counts as the
  // user's own. Without a last sender the left side is undefined, the comparison is false and no
  // 'Du: ' is put in front.
  const isMine = conversation.last_message_by?.toLowerCase() === me.toLowerCase()
  return (
    <Pressable className={styles.resume} aria-label={draft ? `${title}, usendt utkast` : title} onPress={onPress}>
      <ConversationAvatar conversation={conversation} size={30} />
      <span className={styles.texts}>
        <Text lines={1} weight="600">{title}</Text>
        <Text lines={1} size="secondary" tone="muted">
          {draft
            ? <><Text tone="accent">Utkast: </Text>{draft}</>
            : `${isMine ? 'Du: ' : ''}${messagePreviewText(conversation.last_message_preview ?? '')}`}
        </Text>
      </span>
      <Text size="meta" tone="muted">{formatListTime(conversation.last_message_at, today)}</Text>
    </Pressable>
  )
}

/** Counts of what others wait for; each leads to the first of them. */
function Waiting({ digest: { mentionTotal, rooms }, onOpen }: {
  /**
   * The counters use the totals and rooms of the digest; mail is not part of it and comes from the
   * badges instead.
   */
  digest: UnreadDigest
  onOpen: (conversation: Conversation) => void
}) {
  const { shell } = useStores()
  const { tabs } = useNavigation()
  // The default covers a badge that is not there, so the comparisons below work on a number.
  const { mail_unread: badge = 0 } = useBadges()
  // Without the inbox tab the count is treated as zero, since the counter would lead to a tab the
  // user does not have.
  const mail = tabs.some(({ tab }) => tab === 'inbox') ? badge : 0
  // Supplies the conversation to open, while the number shown is the total over the digest. With 2
  // mentions in one room and 3 in another, the total can say 5 while the press opens the first of
  // the two.
  const mentioned = rooms.find(room => room.mentions > 0)
  // Counts conversations and not messages: one customer with ten unread messages is one waiting
  // customer.
  const customers = rooms.filter(({ conversation }) => isPortalConversation(conversation))
  // Leaves before the heading is drawn, so it never stands above an empty row. The test matches
  // the three conditions below; a new counter must be added here as well.
  if (!mail && !mentioned && !customers[0]) return null
  return (
    <section>
      <SectionHeader label="Venter på deg" />
      <Row wrap gap="sm">
        {mail > 0 && (
          <WaitingCounter
            count={mail}
            label={mail === 1 ? 'ulest e-post' : 'uleste e-poster'}
            onPress={() => shell.getState().setTab('inbox')}
          />
        )}
        {mentioned && (
          <WaitingCounter count={mentionTotal} label="nevner deg" onPress={() => onOpen(mentioned.conversation)} />
        )}
        {customers[0] && (
          <WaitingCounter
            count={customers.length}
            label={customers.length === 1 ? 'kunde venter' : 'kunder venter'}
            onPress={() => onOpen(customers[0]!.conversation)}
          />
        )}
      </Row>
    </section>
  )
}

/**
 * The label carries singular or plural already, chosen by the caller, so '1 kunde venter' and '2
 * kunder venter' are read out as one phrase.
 */
function WaitingCounter({ count, label, onPress }: { count: number; label: string; onPress: () => void }) {
  return (
    <Pressable className={styles.counter} aria-label={`${count} ${label}`} onPress={onPress}>
      <Text size="pageTitle">{count}</Text>
      <Text size="secondary" tone="muted">{label}</Text>
    </Pressable>
  )
}
