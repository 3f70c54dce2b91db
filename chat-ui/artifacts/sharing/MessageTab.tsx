/*
 * Sends the page as a card to one recipient, who is either a colleague or a conversation. The
 * sharing store holds the recipient and the grant mode; this tab writes both with `choose`, and
 * `send` works from the store. Until a recipient is set, `Recipients` offers a search over people
 * and conversations at once; afterwards `Recipient` shows the choice and a way back.
 */
import { useMemo, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { Conversation } from '../../../chat-core/api/types.ts'
import { grantModeOf, mayShare, type PageSharingStore } from '../../../chat-core/artifacts/sharing.ts'
import { conversationTitle } from '../../../chat-core/chat/titles.ts'
import { shareableConversations, shareTargetTitle, type ShareTarget } from '../../../chat-core/drive/sharing.ts'
import { Column, OptionChips, PillButton, Pressable, PrimaryPillButton, SearchField, Text } from '../../kit/index.ts'
import { ConversationAvatar } from '../../people/ConversationAvatar.tsx'
import { useChat } from '../../stores.tsx'
import { FoundPeople } from './FoundPeople.tsx'
import styles from './sharing.module.css'

/**
 * Applied after the search, so a conversation far down the list can still be found by typing.
 */
const MOST_CONVERSATIONS = 12

/**
 * The keys are the values stored as `grantMode`: one gives the participants read access along with
 * the card, the other leaves access as it is.
 */
const grantModes = [
  { key: 'participants', label: 'Gi lesetilgang og send' },
  { key: 'existing', label: 'Send med eksisterende tilgang' },
] as const

/** Sends the page into a conversation, as a card. */
export function MessageTab({ sharing }: { sharing: PageSharingStore }) {
  // Null means that nobody is chosen yet. It decides which of the two recipient views is drawn,
  // and it keeps the send button disabled.
  const recipient = useStore(sharing, state => state.recipient)
  const busy = useStore(sharing, state => state.busy)
  const isAllowed = useStore(sharing, mayShare)
  // Asks `grantModeOf` instead of reading the stored mode directly. The marked chip, the
  // explanation and the button label all follow this one value, so they cannot contradict each
  // other, even when the chips are hidden because the person may not share.
  const gives = useStore(sharing, state => grantModeOf(state) === 'participants')
  const { choose, send } = sharing.getState()
  return (
    <Column gap="lg">
      <Text as="p" size="secondary" tone="muted">
        Velg en kollega eller en samtale. Siden sendes som et kort som åpnes i Zelto.
      </Text>
      {recipient
        ? <Recipient recipient={recipient} busy={busy} onBack={() => choose({ recipient: null })} />
        : <Recipients busy={busy} onChoose={next => choose({ recipient: next })} />}
      {isAllowed && (
        <OptionChips
          options={grantModes}
          value={gives ? 'participants' : 'existing'}
          onChange={grantMode => choose({ grantMode })}
        />
      )}
      <Text as="p" size="secondary" tone="muted">
        {gives
          ? 'Gir dagens deltakere lesetilgang når Zelto tillater det. Nye gruppemedlemmer får ikke automatisk tilgang.'
          : 'Ingen tilganger endres. Mottakere uten tilgang kan ikke åpne siden.'}
      </Text>
      <PrimaryPillButton
        label={gives ? 'Gi lesetilgang og send' : 'Send artifact'}
        className={styles.start}
        disabled={!recipient || busy}
        onPress={() => void send()}
      />
    </Column>
  )
}

function Recipient({ recipient, busy, onBack }: { recipient: ShareTarget; busy: boolean; onBack: () => void }) {
  const me = useChat(state => state.me)
  // `ShareTarget` has no tag field, so the presence of `conversation_id` tells a conversation from
  // a person. A conversation's title also depends on who is looking, hence `me`.
  const name = 'conversation_id' in recipient ? conversationTitle(recipient, me) : shareTargetTitle(recipient)
  return (
    <div className={styles.grant}>
      <Text lines={1} weight="600" className={styles.words}>Til: {name}</Text>
      <PillButton label="Velg en annen mottaker" disabled={busy} onPress={onBack} />
    </div>
  )
}

function Recipients({ busy, onChoose }: { busy: boolean; onChoose: (recipient: ShareTarget) => void }) {
  // Local to this view, which is unmounted once a recipient is chosen. Going back to choose
  // another starts with an empty search.
  const [query, setQuery] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const all = useChat(state => state.conversations)
  // Filters first and cuts afterwards. The other order would search just the first 12
  // conversations and miss the rest.
  const conversations = useMemo(() => shareableConversations(all, query).slice(0, MOST_CONVERSATIONS), [all, query])
  // Guards the path through `FoundPeople`, which gets no disabled flag. The conversation rows are
  // disabled as well while busy.
  const choose = (recipient: ShareTarget) => {
    if (!busy) onChoose(recipient)
  }
  // One field drives both lists, so the message for no people depends on the conversations. If
  // there are none either, it says that no recipients were found; otherwise undefined lets
  // `FoundPeople` use its own text about colleagues.
  return (
    <>
      <SearchField
        ref={field}
        aria-label="Søk etter mottaker"
        placeholder="Søk etter kollega eller samtale"
        autoFocus
        readOnly={busy}
        value={query}
        onChange={setQuery}
      />
      <section className={styles.part}>
        <Text as="h3" weight="600">Kollegaer</Text>
        <FoundPeople
          field={field}
          query={query}
          hint="Velg mottaker"
          showsAll
          nobody={conversations.length === 0 ? 'Ingen mottakere funnet.' : undefined}
          onPick={choose}
        />
      </section>
      {conversations.length > 0 && (
        <section className={styles.part}>
          <Text as="h3" weight="600">Samtaler</Text>
          <div className={styles.people}>
            {conversations.map(conversation => (
              <ConversationChoice
                key={conversation.conversation_id}
                conversation={conversation}
                disabled={busy}
                onPress={() => choose(conversation)}
              />
            ))}
          </div>
        </section>
      )}
    </>
  )
}

function ConversationChoice({ conversation, disabled, onPress }: {
  conversation: Conversation
  disabled: boolean
  onPress: () => void
}) {
  const title = conversationTitle(conversation, useChat(state => state.me))
  // The line under the title prefers the company name. Without one, kind `direct` gives
  // «Direktemelding» and the other kinds give «Samtale».
  const { company_name: company, kind } = conversation
  return (
    <Pressable className={styles.conversation} aria-label={`Velg samtale ${title}`} disabled={disabled} onPress={onPress}>
      <ConversationAvatar conversation={conversation} size={36} />
      <span className={styles.words}>
        <Text as="div" lines={1}>{title}</Text>
        <Text as="div" lines={1} size="meta" tone="muted">
          {company || (kind === 'direct' ? 'Direktemelding' : 'Samtale')}
        </Text>
      </span>
    </Pressable>
  )
}
