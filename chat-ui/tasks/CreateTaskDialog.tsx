/*
 * Turns a chat message into a task in two steps, behind a gate. The outer dialog checks whether
 * the message may leave its conversation, and either refuses and closes or mounts the form. The
 * form keeps the input and creates the task through the object from beginTask. The link that comes
 * back switches the view to the confirmation, which uses the same object to decide whether the
 * link may still be shared in the conversation.
 */
import { useEffect, useState } from 'react'
import { isValidDueDate } from '../../chat-core/api/tasks.ts'
import type { Conversation, Participant } from '../../chat-core/api/types.ts'
import { DIRECT, findRow } from '../../chat-core/chat/rows.ts'
import { canExportMessage, mayBeSecure } from '../../chat-core/secure/conversations.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { beginTask, type BegunTask } from '../../chat-core/tasks/taskFromMessage.ts'
import { quotedText } from '../../chat-core/text/markup.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { CardEyebrow } from '../cards/pieces.tsx'
import {
  DialogBody, ErrorLine, FilterChip, LabeledChipGroup, LiveText, PillButton, PrimaryPillButton, Row, Sheet, Text,
  TextField,
} from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useChat, useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import { DueDateField } from './DueDateField.tsx'
import styles from './tasks.module.css'

type TaskProps = OverlayProps<'task'>

/** Makes a task of a message. What was encrypted never gets here, whoever asks. */
export function CreateTaskDialog({ message, onClose, ...rest }: TaskProps) {
  const { messageActions } = useStores()
  const conversation = useChat(state => findRow(state.conversations, message.conversation_id))
  // The order matters: findRow may have found no conversation, and the non-null assertions here
  // and below rest on mayBeSecure stopping that case first.
  const mayLeave = !mayBeSecure(conversation) && canExportMessage(message, conversation!)
  // Refusing and closing change state elsewhere, so they wait until after the draw. With no
  // dependency list the check follows every draw, and a dialog that is already open closes too if
  // its conversation may no longer be exported.
  useEffect(() => {
    if (mayLeave) return
    messageActions.refuseSecureExport(message, conversation)
    onClose()
  })
  return mayLeave && <TaskDialog {...rest} message={message} conversation={conversation!} onClose={onClose} />
}

function TaskDialog({ message, seed, conversation, onClose }: TaskProps & { conversation: Conversation }) {
  const { chat } = useStores()
  // The initializer keeps one begun task for as long as the form is mounted. Later changes to the
  // message or the seed don't replace it, and the confirmation asks that same task whether it can
  // be shared.
  const [task] = useState(() => beginTask(chat, message, conversation, seed))
  const [title, setTitle] = useState(task.title)
  // Empty means unassigned and matches the first entry of assignees, so that chip is selected from
  // the start.
  const [assignee, setAssignee] = useState('')
  const [dueDate, setDueDate] = useState('')
  const [link, setLink] = useState('')
  const { busy, error, run } = useGuardedRun('Kunne ikke opprette oppgaven.')
  const isDated = isValidDueDate(dueDate)
  const canCreate = !busy && title.trim() !== '' && isDated
  const place = conversation.display_title || conversation.title
  const { company_name: name, company_slug: slug } = conversation
  // Empty parts fall out before joining. With the company name "Nord" and the place "Drift" it
  // reads "Nord · Drift"; a direct conversation without a company name starts with its title, as
  // the DIRECT slug is never shown.
  const about = [name || (slug !== DIRECT && slug), place, seed?.entityLabel].filter(Boolean).join(' · ')
  // Covers the Sheet's own way of closing, which the disabled cancel button doesn't. Closing
  // during a create would remove the view that is to show the link.
  const close = () => {
    if (!busy) onClose()
  }

  // A link exists only after a successful create, so it doubles as the mark of the second step.
  // The return must stay below the hooks, whose order may not change between draws.
  if (link) return <CreatedTask {...{ about, conversation, link, task, title, onClose }} />
  return (
    <Sheet dialog size="wide" role="dialog" accessibilityLabel="Opprett oppgave" onClose={close}>
      <form
        onSubmit={event => {
          // Without this the browser would submit the form itself and load the page anew. If
          // create fails, setLink is not reached, and the form stays with what was typed.
          event.preventDefault()
          if (canCreate) void run(async () => setLink(await task.create({ title, assignee, dueDate })))
        }}
        // The field for the date tells by itself what is missing.
        noValidate
      >
        <DialogBody>
          <header>
            <CardEyebrow text="FRA SAMTALE TIL HANDLING" />
            <Text as="h2" size="sectionTitle">Opprett oppgave</Text>
            <Text as="p" size="secondary" tone="muted">{about}</Text>
          </header>
          <Text as="p" size="secondary" lines={3} className={styles.quote}>{seed?.description || quotedText(message.body)}</Text>
          <TextField label="Tittel" aria-label="Oppgavetittel" autoFocus readOnly={busy} value={title} onChange={setTitle} />
          <LabeledChipGroup label="Ansvarlig">
            {assignees(conversation.participants).map(({ email, name }) => (
              <FilterChip
                key={email}
                size="sm"
                label={name}
                selected={email === assignee}
                disabled={busy}
                onPress={() => setAssignee(email)}
              />
            ))}
          </LabeledChipGroup>
          <DueDateField
            value={dueDate}
            error={isDated ? null : 'Skriv en gyldig dato, for eksempel 2026-09-15.'}
            disabled={busy}
            onChange={setDueDate}
          />
          <ErrorLine text={error} />
          <LiveText hidden text={busy ? 'Oppretter…' : ''} />
          <Row wrap gap="sm" justify="flex-end">
            <Text size="meta" tone="muted" className={styles.note}>Du godkjenner før noe blir opprettet.</Text>
            <PillButton label="Avbryt" disabled={busy} onPress={close} />
            <PrimaryPillButton type="submit" label={busy ? 'Oppretter…' : 'Opprett oppgave'} disabled={!canCreate} />
          </Row>
        </DialogBody>
      </form>
    </Sheet>
  )
}

function CreatedTask({ about, conversation, link, task, title, onClose }: {
  about: string
  conversation: Conversation
  link: string
  task: BegunTask
  title: string
  onClose: () => void
}) {
  const { composer } = useStores()
  const openLink = useOpenLink()
  const [error, setError] = useState('')
  async function open() {
    setError((await openLink(link, { failed: failedToOpen })) ? '' : failedToOpen)
  }
  function share() {
    // Asked at the press and not when drawing, since the conversation can change while the
    // confirmation is open. On a no, the dialog stays open with the reason.
    if (!task.canShare()) return setError('Samtalen er endret. Åpne oppgaven og del lenken i riktig samtale.')
    onClose()
    composer.getState().addPrompt(conversation.conversation_id, `${title.trim()}\n${link}`)
  }
  return (
    <Sheet dialog size="wide" role="dialog" accessibilityLabel="Oppgaven er opprettet" onClose={onClose}>
      <DialogBody>
        <header>
          <CardEyebrow text="FRA SAMTALE TIL HANDLING" />
          <Text as="h2" size="sectionTitle">Oppgaven er opprettet</Text>
          <Text as="p" size="secondary" tone="muted">{about}</Text>
        </header>
        <Text as="p" weight="600" className={styles.quote}>{title.trim()}</Text>
        <ErrorLine text={error} />
        <Row wrap gap="sm" justify="flex-end">
          <PillButton role="link" label="Se oppgave ↗" accessibilityLabel="Se oppgave" onPress={() => void open()} />
          {conversation.can_post !== false && <PillButton label="Legg lenke i meldingsfeltet" onPress={share} />}
          <PrimaryPillButton label="Ferdig" autoFocus onPress={onClose} />
        </Row>
      </DialogBody>
    </Sheet>
  )
}

const failedToOpen = 'Kunne ikke åpne oppgaven.'

/**
 * A missing list of participants gives only the unassigned choice. Those who have left are
 * dropped, and a member without a display name gets one made from the e-mail address.
 */
const assignees = (participants: readonly Participant[] = []) => [
  { email: '', name: 'Ikke tildelt' },
  ...participants
    .filter(member => !member.left_at)
    .map(({ member_email: email, display_name: name }) => ({ email, name: name || displayNameFromEmail(email) })),
]
