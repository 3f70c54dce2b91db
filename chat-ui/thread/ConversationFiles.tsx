/*
 * Draws a sheet listing the files of one conversation, with chips that narrow it by type. The
 * `conversationFiles` store holds the items, the chosen type and the loading state: the sheet
 * opens it for its conversation, asks for more as the end of the list comes near, and closes it on
 * the way out. `NoFiles` reads the same store to tell an error, a wait and an empty result apart.
 * A press on a `FileRow` opens a document, shows a picture over the thread or saves the file.
 */
import { memo, useCallback, useEffect, useRef } from 'react'
import { useStore } from 'zustand'
import type { ConversationFile, ConversationRef } from '../../chat-core/api/types.ts'
import type { ConversationFileType } from '../../chat-core/attachments/conversationFiles.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import { openDriveFile } from '../../chat-core/drive/opening.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { formatDayLabel } from '../../chat-core/text/dates.ts'
import { formatFileSize } from '../../chat-core/text/fileTypes.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { fileKindOf } from '../../common/fileKinds.ts'
import { FileTypeBadge } from '../documents/FileTypeBadge.tsx'
import { Icon, type IconName } from '../icons/index.ts'
import {
  EmptyText, ErrorLine, OptionChips, Pressable, ScrollArea, Sheet, Spinner, Text, walkRows,
} from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import { useSaveAttachment } from './attachments/useSaveAttachment.ts'
import styles from './ConversationFiles.module.css'

/**
 * `all` exists for the chips alone: the store has null for no filter, so the value is turned from
 * null to `all` on the way in and back again in `onChange`.
 */
const types: readonly { key: ConversationFileType | 'all'; label: string }[] = [
  { key: 'all', label: 'Alle' },
  { key: 'pdf', label: 'PDF' },
  { key: 'image', label: 'Bilder' },
  { key: 'doc', label: 'Dokumenter' },
  { key: 'sheet', label: 'Regneark' },
  { key: 'other', label: 'Annet' },
]

/** The next page is fetched when less than this much of the view is left below. */
const nearEnd = 0.4

/** Everything that was ever shared in a conversation. */
export function ConversationFiles({ conversation: ref, onClose }: OverlayProps<'conversationFiles'>) {
  const { conversationFiles } = useStores()
  const title = useChat(state => findRow(state.conversations, ref)?.title)
  const { items, loading, type } = useStore(conversationFiles)
  const today = useToday()
  const list = useRef<HTMLDivElement>(null)
  useEffect(() => {
    conversationFiles.getState().open(ref)
    // React calls this when the sheet goes away, and also before `open` runs for another `ref`, so
    // one conversation is closed before the next is opened. It is passed on without its object and
    // so must not depend on `this`.
    return conversationFiles.getState().close
  }, [conversationFiles, ref])

  // Runs on every scroll and again whenever `items` changes. Without the second, a first page too
  // short to scroll would never lead to another, as no scroll event would come.
  const loadNear = useCallback(() => {
    if (!list.current) return
    const { clientHeight, scrollHeight, scrollTop } = list.current
    // What is left below is the whole height less what is scrolled past and what is in view. With
    // a view of 500 and a height of 1200, scrolling to 520 leaves 180, which is under 0.4 × 500 =
    // 200, so more is asked for; at 400 there are 300 left and nothing happens.
    if (scrollHeight - scrollTop - clientHeight < nearEnd * clientHeight) void conversationFiles.getState().loadMore()
  }, [conversationFiles])
  // A page may be shorter than the view.
  useEffect(loadNear, [loadNear, items])

  return (
    <Sheet
      dialog
      size="wide"
      role="dialog"
      title={`Filer i ${title || 'samtalen'}`}
      accessibilityLabel="Filer i samtalen"
      onClose={onClose}
    >
      <OptionChips
        options={types}
        value={type ?? 'all'}
        onChange={key => conversationFiles.getState().setType(key === 'all' ? null : key)}
      />
      <ScrollArea
        ref={list}
        className={styles.list}
        shows={type ?? 'all'}
        onScroll={loadNear}
        onKeyDown={event => walkRows(event, '[data-file]')}
      >
        {items.length === 0 && <NoFiles />}
        {items.map(item => (
          <FileRow key={keyOf(item)} item={item} conversation={ref} today={today} onClose={onClose} />
        ))}
        {loading && items.length > 0 && <div className={styles.more}><Spinner label="Henter flere filer" /></div>}
      </ScrollArea>
    </Sheet>
  )
}

/**
 * One message can carry several files, so its number alone would give React duplicate keys. The
 * document's id or else the attachment's index tells them apart.
 */
const keyOf = ({ attachment, drive_file_id: document, message_seq: seq }: ConversationFile) =>
  `${seq} ${document ?? attachment?.index}`

/**
 * The order of the checks matters: an error comes before the waiting text, and `!loaded` covers
 * the time before a first answer, so that nobody is told there are no files before that is known.
 */
function NoFiles() {
  const { error, loaded, loading, type } = useStore(useStores().conversationFiles)
  if (error) return <ErrorLine inset text={error} />
  if (loading || !loaded) return <EmptyText text="Henter …" />
  return <EmptyText text={type ? 'Ingen filer av denne typen i samtalen.' : 'Ingen filer er delt i samtalen ennå.'} />
}

type FileRowProps = { item: ConversationFile; conversation: ConversationRef; today: Date; onClose: () => void }

/**
 * Memoized so that a further page needn't draw the earlier rows again. That holds as long as
 * `item`, `today` and `onClose` keep their identity between renders.
 */
const FileRow = memo(function FileRow({ item, conversation, today, onClose }: FileRowProps) {
  const stores = useStores()
  const { available, content_type: type = '', created_at: createdAt = '', drive_file_id: document } = item
  const name = item.name || 'fil'
  const sender = item.sender_label || displayNameFromEmail(item.sender_email ?? '')
  // Made for documents too, though they may have no attachment: the hook below has to run in every
  // render, whatever kind of row this is. The index is then 0.
  const place = { conversationId: conversation, messageSeq: item.message_seq, index: item.attachment?.index ?? 0 }
  const { save, failed, isSaving } = useSaveAttachment(place, name)
  const isDocument = item.kind === 'drive'
  // A document needs both the right to see it and an id to open. Lacking either, the row stays in
  // the list but is disabled, so `open` isn't reached by a press.
  const isLocked = isDocument && !(available && document)

  function open() {
    if (document) {
      onClose()
      openDriveFile(stores, document)
    } else if (type.startsWith('image/') && stores.chat.getState().activeId === conversation) {
      onClose()
      const shared = { name, sender_email: item.sender_email ?? '', created_at: createdAt }
      stores.threadOverlays.getState().show({ kind: 'image', image: { ...place, shared } })
    } else {
      save()
    }
  }
  // Empty parts and the `false` of an ordinary file are filtered out before joining, so a missing
  // size, or one of 0, leaves no stray separator.
  const about = [
    sender,
    formatDayLabel(createdAt, today),
    item.size_bytes ? formatFileSize(item.size_bytes) : '',
    isDocument && (isLocked ? 'Ikke tilgjengelig for deg' : 'I Filer'),
  ]
  const trailing: IconName = isDocument ? 'drive' : fileKindOf(type, name).tone === 'image' ? 'image' : 'download'
  return (
    <Pressable
      className={styles.row}
      aria-label={`${isDocument ? 'Åpne i Filer' : 'Åpne'}: ${name}`}
      hint={about.filter(Boolean).join(', ')}
      aria-busy={isSaving}
      disabled={isLocked}
      data-file
      onPress={open}
    >
      <FileTypeBadge file={{ mime_type: type, filename: name }} size={28} />
      <span className={styles.words}>
        <Text as="div" lines={1} weight="500">{name}</Text>
        {failed
          ? <Text as="div" lines={1} size="meta" tone="danger" role="alert">Kunne ikke hente filen</Text>
          : <Text as="div" lines={1} size="meta" tone="muted">{about.filter(Boolean).join(' · ')}</Text>}
      </span>
      <Icon name={trailing} size={18} />
    </Pressable>
  )
})
