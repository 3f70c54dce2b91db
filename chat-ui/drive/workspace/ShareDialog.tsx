/*
 * Lets a person pick one recipient and send the chosen files there, with or without granting read
 * access. While no target is set, TargetPicker searches colleagues and conversations and hands the
 * one pressed back as the target; after that the dialog shows its title and enables the send
 * button. send() then makes the request and either reports the outcome through onDone or keeps the
 * dialog open with an error. Closing itself is left to the owner of the dialog.
 */
import { useRef, useState } from 'react'
import type { GrantMode } from '../../../chat-core/api/drive.ts'
import type { DriveFile } from '../../../chat-core/api/driveRecords.ts'
import { errorText } from '../../../chat-core/api/errorText.ts'
import type { Conversation } from '../../../chat-core/api/types.ts'
import { sameAccount } from '../../../chat-core/chat/accountChange.ts'
import { driveFileName } from '../../../chat-core/drive/files.ts'
import {
  canShareAll, shareableConversations, shareFilesToChat, shareResultText, shareTargetTitle, type ShareTarget,
} from '../../../chat-core/drive/sharing.ts'
import { selectionSummary } from '../../../chat-core/drive/verbs.ts'
import { FileTypeBadge } from '../../documents/FileTypeBadge.tsx'
import {
  Column, ErrorLine, OptionChips, PillButton, Pressable, PrimaryPillButton, Row, ScrollArea, SearchField, SectionLabel,
  Sheet, Text,
} from '../../kit/index.ts'
import { ConversationAvatar } from '../../people/ConversationAvatar.tsx'
import { PersonRow } from '../../people/PersonRow.tsx'
import { usePeopleSearch } from '../../people/usePeopleSearch.ts'
import { useChat, useDrive, useStores } from '../../stores.tsx'
import styles from './share.module.css'

/**
 * Upper limits for the two result lists. The first goes along with the search for people, the
 * second cuts a list that is already in memory.
 */
const mostPeople = 8
const mostConversations = 12

/**
 * The satisfies clause checks each key against GrantMode, while "as const" keeps the keys as
 * literals for OptionChips.
 */
const modes = [
  { key: 'participants', label: 'Gi lesetilgang og send' },
  { key: 'existing', label: 'Send med eksisterende tilgang' },
] as const satisfies { key: GrantMode; label: string }[]

/** Sends documents into a conversation, or to a colleague. */
export function ShareDialog({ files, onDone, onClose }: {
  files: readonly DriveFile[]
  /** Something was sent; the text says what. */
  onDone: (text: string) => void
  /**
   * Asked for by the sheet and by the cancel button. Both are held back while a send is under way,
   * so its outcome still has a dialog to show up in.
   */
  onClose: () => void
}) {
  const { chat } = useStores()
  // Without the right to share every file, the choice of mode isn't drawn at all.
  const mayGrant = canShareAll(files)
  const [chosenMode, setMode] = useState<GrantMode>('participants')
  // Derived on each drawing instead of being written back to the state. With chosenMode at
  // 'participants' and mayGrant false, the mode is 'existing'; should mayGrant become true, the
  // person's own choice counts again.
  const mode = mayGrant ? chosenMode : 'existing'
  // Null means that the picker is shown and the send button is disabled. "Velg en annen mottaker"
  // sets it back to null.
  const [target, setTarget] = useState<ShareTarget | null>(null)
  const [isSending, setSending] = useState(false)
  const [error, setError] = useState<string | null>(null)
  /** Known before the next drawing, so that two quick presses send once. */
  const sending = useRef(false)

  // Does nothing without a target or while an earlier send is running. The ref is what stops a
  // second press, because isSending keeps its old value inside this function until the next
  // drawing.
  async function send() {
    if (!target || sending.current) return
    // Must be made before the request: it is the mark that the answer is held against once the
    // wait is over.
    const isCurrent = sameAccount(chat.getState)
    sending.current = true
    setSending(true)
    setError(null)
    try {
      const result = await shareFilesToChat(chat.getState().client, files, target, mode)
      const text = shareResultText(result, files.length, shareTargetTitle(target))
      // An answer that arrives after the account has changed is dropped, so neither onDone nor the
      // error line tells the new account about it.
      if (!isCurrent()) return
      // One document sent is enough to count as done. If 1 of 3 goes through, onDone gets the
      // text, which is made from the result and the full count of 3; only when none was sent does
      // the text become an error and the dialog stay.
      if (result.sent.length > 0) onDone(text)
      else setError(text)
    } catch (failure) {
      // Reached when the request throws, unlike the case above, where an answer came but nothing
      // was sent. The target and the mode are kept, so the person can press again.
      setError(errorText(failure, 'Kunne ikke dele dokumentene. Prøv igjen.'))
    } finally {
      // Runs after the early return for a changed account too, so the dialog can't be left locked.
      sending.current = false
      setSending(false)
    }
  }

  // The first file, however many there are, and undefined for an empty list. Its room also decides
  // which company the colleague search is limited to.
  const [only] = files
  // One file is named in the title. For several, the summary is reused with its first " valgt"
  // swapped for " dokumenter", so a summary reading "3 valgt" would give "3 dokumenter". The title
  // therefore depends on the wording of selectionSummary; a text without that word passes through
  // unchanged.
  const subject = files.length === 1 && only
    ? `«${driveFileName(only)}»`
    : selectionSummary(files).replace(' valgt', ' dokumenter')
  // Used on the button only in the 'existing' mode. The other mode has a fixed label which says
  // that access is given as well.
  const sendLabel = files.length === 1 ? 'Del dokumentet' : `Del ${files.length} dokumenter`
  return (
    <Sheet
      dialog
      role="dialog"
      title={`Del ${subject} i samtalen`}
      accessibilityLabel="Del dokumenter i en samtale"
      onClose={() => !isSending && onClose()}
    >
      <Column gap="md">
        <Row gap="md">
          <span className={styles.badges}>
            {files.slice(0, 3).map(file => <FileTypeBadge key={file.file_id} file={file} size={28} />)}
          </span>
          <Text as="p" size="secondary" tone="muted">
            Velg en kollega eller en samtale. Dokumentet sendes som et kort som åpnes i Zelto.
          </Text>
        </Row>
        {target ? (
          <div className={styles.target}>
            <Text lines={1}>Til: <strong>{shareTargetTitle(target)}</strong></Text>
            <PillButton label="Velg en annen mottaker" disabled={isSending} onPress={() => setTarget(null)} />
          </div>
        ) : <TargetPicker spaceId={only?.space_id} onPick={setTarget} />}
        {mayGrant && <OptionChips options={modes} value={mode} disabled={isSending} onChange={setMode} />}
        <Text as="p" size="meta" tone="muted">
          {mode === 'participants'
            ? 'Gir dagens deltakere lesetilgang når Zelto tillater det. Nye gruppemedlemmer får ikke automatisk tilgang.'
            : 'Ingen tilganger endres. Mottakere uten tilgang kan ikke åpne dokumentet.'}
        </Text>
        <ErrorLine text={error} />
        <Row gap="sm" justify="flex-end">
          <PillButton label="Avbryt" disabled={isSending} onPress={onClose} />
          <PrimaryPillButton
            label={mode === 'participants' ? 'Gi lesetilgang og send' : sendLabel}
            busy={isSending}
            disabled={!target}
            onPress={() => void send()}
          />
        </Row>
      </Column>
    </Sheet>
  )
}

/**
 * Is mounted only while no target is chosen, so the query starts out empty each time the person
 * goes back to pick another recipient. Members and conversations are both handed to onPick as they
 * are, since either can be a ShareTarget.
 */
function TargetPicker({ spaceId, onPick }: { spaceId: string | undefined; onPick: (target: ShareTarget) => void }) {
  const [query, setQuery] = useState('')
  // Falls back to an empty text when there is no file, when its room isn't among the loaded ones,
  // or when the room has no company.
  const companySlug = useDrive(state => state.spaces.find(space => space.space_id === spaceId)?.company_slug) ?? ''
  // Failure concerns the search for people only. The conversations come from the store and stay
  // pickable, with the retry button below them.
  const { people, loading, failed, retry } = usePeopleSearch(query, { companySlug, limit: mostPeople })
  const all = useChat(state => state.conversations)
  // Filters before it cuts, so the limit counts matches. Cutting first would hide a matching
  // conversation that stands further down the list.
  const conversations = shareableConversations(all, query).slice(0, mostConversations)
  return (
    <>
      <SearchField
        autoFocus
        placeholder="Søk etter kollega eller samtale"
        aria-label="Søk etter mottaker"
        value={query}
        onChange={setQuery}
      />
      <ScrollArea className={styles.targets} shows={query}>
        {people.length > 0 && <SectionLabel label="Kollegaer" />}
        {people.map(member => (
          <PersonRow key={member.email} compact member={member} query={query} hint="Velg mottaker" onPress={onPick} />
        ))}
        {conversations.length > 0 && <SectionLabel label="Samtaler" />}
        {conversations.map(conversation => (
          <ConversationTarget key={conversation.conversation_id} conversation={conversation} onPress={onPick} />
        ))}
        {people.length === 0 && conversations.length === 0 && (
          <Text as="p" size="secondary" tone="muted" role="status" className={styles.nobody}>
            {loading ? 'Søker …' : 'Ingen mottakere funnet.'}
          </Text>
        )}
      </ScrollArea>
      {failed && <PillButton icon="refresh" label="Prøv kollegasøk igjen" onPress={retry} />}
    </>
  )
}

/**
 * A row that gives the whole conversation back on a press, not just its id, because the dialog
 * needs it both for the title and for the sending.
 */
function ConversationTarget({ conversation, onPress }: {
  conversation: Conversation
  onPress: (conversation: Conversation) => void
}) {
  // The same function titles the chosen recipient in the dialog, so the name doesn't change
  // between the list and the "Til:" line.
  const title = shareTargetTitle(conversation)
  return (
    <Pressable className={styles.row} aria-label={`Velg samtale ${title}`} onPress={() => onPress(conversation)}>
      <ConversationAvatar conversation={conversation} size={36} />
      <span>
        <Text as="div" lines={1}>{title}</Text>
        <Text as="div" lines={1} size="meta" tone="muted">
          {conversation.company_name || (conversation.kind === 'direct' ? 'Direktemelding' : 'Samtale')}
        </Text>
      </span>
    </Pressable>
  )
}
