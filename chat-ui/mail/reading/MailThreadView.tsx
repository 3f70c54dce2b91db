import { useState } from 'react'
import type { MailAction, MailMessage } from '../../../chat-core/api/mail.ts'
import { foldThreadMessages } from '../../../chat-core/mail/folding.ts'
import { folderLabel } from '../../../chat-core/mail/folders.ts'
import {
  ErrorLine, IconButton, Middle, PillButton, Pressable, ScrollArea, Sheet, SheetItem, Spinner, type Point,
} from '../../kit/index.ts'
import { useMail, useStores } from '../../stores.tsx'
import { folderAction, MailStarToggle } from '../widgets.tsx'
import { MailMessageCard } from './MailMessageCard.tsx'
import styles from './thread.module.css'

/** The open thread. Another one begins with nothing unfolded. */
export function MailThreadView({ onBack }: { onBack?: () => void }) {
  const id = useMail(state => state.activeThread?.thread_id)
  return id && <OpenThread key={id} onBack={onBack} />
}

const toggled = (ids: ReadonlySet<string>, id: string, isIn: boolean) => {
  const next = new Set(ids)
  if (isIn) next.add(id)
  else next.delete(id)
  return next
}

function OpenThread({ onBack }: { onBack?: () => void }) {
  const { mail } = useStores()
  const thread = useMail(state => state.activeThread)
  const messages = useMail(state => state.messages)
  const isLoading = useMail(state => state.loadingThread)
  const error = useMail(state => state.threadError)
  const folder = useMail(state => state.folder)
  const [folds, setFolds] = useState({ expanded: new Set<string>(), collapsed: new Set<string>(), unfolded: false })
  const [menu, setMenu] = useState<Point | null>(null)
  if (!thread) return null

  const { open, startForward, startReply } = mail.getState()
  const act = (action: MailAction) => {
    void mail.getState().act([thread], action)
    if (action === 'unread') mail.getState().close()
  }
  const toggle = ({ email_id: id }: MailMessage, isOpen: boolean) =>
    setFolds({
      ...folds,
      expanded: toggled(folds.expanded, String(id), !isOpen),
      collapsed: toggled(folds.collapsed, String(id), isOpen),
    })

  const target = messages.findLast(message => message.direction === 'inbound') ?? messages.at(-1)
  const others = (target?.to_addresses?.length ?? 0) + (target?.cc_addresses?.length ?? 0)
  const leave = folderAction(folder)
  const title = thread.subject?.trim()
  const starred = thread.starred === true
  const star = () => act(starred ? 'unstar' : 'star')
  const choose = (run: () => void) => () => {
    setMenu(null)
    run()
  }
  return (
    <article className={styles.thread} aria-label={title || 'Samtale'} data-opens-there>
      <div className={styles.bar}>
        {onBack && <IconButton icon="back" label="Tilbake" size={40} onPress={onBack} />}
        <IconButton icon={leave.icon} label={leave.label} size={40} onPress={() => act(leave.action)} />
        {folder !== 'trash' && <IconButton icon="delete" label="Slett" size={40} onPress={() => act('trash')} />}
        <IconButton icon="mail-unread" label="Merk som ulest" size={40} onPress={() => act('unread')} />
        <span className={styles.gap} />
        <IconButton icon="more" label="Flere valg" size={40} onPress={({ anchor }) => setMenu(anchor)} />
      </div>
      <ScrollArea className={styles.scroller}>
        <header className={styles.header}>
          <div className={styles.about}>
            <h1>{title || '(uten emne)'}</h1>
            <span className={styles.chip}>{folderLabel(folder === 'unread' ? 'inbox' : folder)}</span>
          </div>
          <MailStarToggle starred={starred} onPress={star} />
        </header>
        {isLoading && messages.length === 0
          ? <Middle><Spinner size={24} /></Middle>
          : error
            ? <ErrorLine text={error} onRetry={() => void open(thread)} />
            : foldThreadMessages(messages, folds).map(item =>
              item.kind === 'fold'
                ? (
                  <Pressable
                    key={item.ids[0]}
                    className={styles.fold}
                    aria-label={`Vis ${item.count} eldre meldinger`}
                    onPress={() => setFolds({ ...folds, unfolded: true })}
                  >
                    <span className={styles.foldCount}>{item.count}</span>
                    {item.count} eldre meldinger
                  </Pressable>
                )
                : (
                  <MailMessageCard
                    key={item.message.email_id}
                    message={item.message}
                    isOpen={item.open}
                    onToggle={() => toggle(item.message, item.open)}
                    onUnread={() => act('unread')}
                  />
                ))}
        {target && !isLoading && !error && (
          <div className={styles.replies}>
            <PillButton icon="reply" label="Svar" onPress={() => startReply(target, false)} />
            {others > 1 && <PillButton icon="reply-all" label="Svar alle" onPress={() => startReply(target, true)} />}
            <PillButton icon="forward" label="Videresend" onPress={() => startForward(target)} />
          </div>
        )}
      </ScrollArea>
      {menu && (
        <Sheet role="menu" title={title || 'Samtale'} anchor={menu} onClose={() => setMenu(null)}>
          {target && (
            <>
              <SheetItem icon="reply-all" label="Svar alle" onPress={choose(() => startReply(target, true))} />
              <SheetItem icon="forward" label="Videresend" onPress={choose(() => startForward(target))} />
            </>
          )}
          <SheetItem
            icon={starred ? 'star-filled' : 'star'}
            label={starred ? 'Fjern stjerne' : 'Stjernemerk'}
            onPress={choose(star)}
          />
          <SheetItem
            icon={leave.icon}
            label={folder === 'trash' ? 'Flytt til innboksen' : leave.label}
            onPress={choose(() => act(leave.action))}
          />
          <SheetItem icon="mail-unread" label="Merk som ulest" onPress={choose(() => act('unread'))} />
          {folder !== 'trash' && <SheetItem icon="delete" danger label="Slett" onPress={choose(() => act('trash'))} />}
        </Sheet>
      )}
    </article>
  )
}
