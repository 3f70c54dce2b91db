/*
 * Shows what an answer brings besides its text: cards for its parts, then a proposal if there is
 * one. The fields of the message are gathered into one list of raw parts, and a part is read and
 * checked only when it is drawn, so a long list costs little until it is opened. Operations and
 * proposals act through the assistant store; `applying` and `pressing` come from outside and tell
 * what is running.
 */
import { memo, useMemo, useState } from 'react'
import type { AssistantMessage } from '../../chat-core/api/assistant.ts'
import { hasProposal, partsOf, readPart, type RawPart } from '../../chat-core/assistant/attachments.ts'
import { sanitizeDiff } from '../../chat-core/assistant/content.ts'
import { artifactDocumentLink, isForeignUrl, resolveAnswerUrl } from '../../chat-core/assistant/links.ts'
import { readOutcome } from '../../chat-core/assistant/operations.ts'
import { answerPlace } from '../../chat-core/assistant/pressing.ts'
import { ExpandButton } from '../cards/pieces.tsx'
import { Column } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import { AnswerBlockCard } from './AnswerBlockCard.tsx'
import { AnswerChartCard } from './AnswerChartCard.tsx'
import { AnswerLinkCard } from './AnswerCard.tsx'
import { AnswerScreenCard } from './AnswerScreenCard.tsx'
import { AssistantOperationCard } from './AssistantOperationCard.tsx'
import { AssistantProposalCard } from './AssistantProposalCard.tsx'
import styles from './cards.module.css'

/** An answer may bring thousands; nobody reads so many at once. */
const mostAtFirst = 30

/** All cards of one answer. */
export function AssistantAnswerAttachments({ message, applying, pressing }: {
  message: AssistantMessage
  applying: boolean
  pressing: string | null
}) {
  const { assistant } = useStores()
  // Taken apart so that the memo below depends on these fields and not on the message. A message
  // object that is new only because its text grew keeps its list of parts.
  const { artifacts, blocks, charts, diff, images, operations, research, screens } = message
  const parts = useMemo(
    () => partsOf({ artifacts, blocks, charts, images, operations, research, screens }),
    [artifacts, blocks, charts, images, operations, research, screens],
  )
  const changes = useMemo(() => sanitizeDiff(diff), [diff])
  useToldHere(answerPlace(message.id))
  // Closed, the list ends at `mostAtFirst`; open, `slice` gets undefined as its end and takes
  // everything. With 31 parts, 30 show and the button counts 31, while exactly 30 give no button.
  const [isExpanded, setIsExpanded] = useState(false)
  const { applyProposal, dismissProposal } = assistant.getState()
  return (
    <Column gap="sm">
      {parts.slice(0, isExpanded ? undefined : mostAtFirst).map(({ kind, value }, index) =>
        kind === 'operation'
          ? <Operation key={index} value={value} message={message} pressing={pressing} />
          : <Part key={index} kind={kind} value={value} />)}
      {parts.length > mostAtFirst && (
        <ExpandButton isExpanded={isExpanded} count={parts.length} what="kort" onPress={() => setIsExpanded(!isExpanded)} />
      )}
      {hasProposal(message) && (
        <AssistantProposalCard
          proposal={message.proposal as Readonly<Record<string, unknown>>}
          diff={changes}
          applied={message.applied === true}
          applying={applying}
          onApply={() => void applyProposal(message.id)}
          onDismiss={() => void dismissProposal(message.id)}
        />
      )}
    </Column>
  )
}

/**
 * With `memo`, a part is drawn again only when its kind or raw value is another one, not each time
 * the answer around it is. `Operation` stays apart, since it also needs the message and what is
 * being pressed.
 */
const Part = memo(function Part({ kind, value }: RawPart) {
  // Empty without a session, so the cards below always get a text.
  const baseUrl = useChat(state => state.session?.baseUrl ?? '')
  // The raw value may have any shape. What `readPart` doesn't accept falls through to `default`
  // and leaves no card, while its neighbours are drawn as usual.
  const part = useMemo(() => readPart({ kind, value }), [kind, value])
  switch (part?.kind) {
    case 'image':
      return <img className={styles.image} src={part.value} alt="Bilde fra Nuvra" />
    case 'chart':
      return <AnswerChartCard spec={part.value} />
    case 'block':
      return <AnswerBlockCard block={part.value} baseUrl={baseUrl} />
    case 'screen':
      return <AnswerScreenCard screen={part.value} baseUrl={baseUrl} />
    // The substitute title is for a missing one only; an empty title is kept.
    case 'artifact': {
      const { artifact_id: id, title } = part.value
      return (
        <AnswerLinkCard
          eyebrow="Dokument"
          title={title ?? 'Dokument fra Nuvra'}
          detail="Åpnes i Zelto"
          url={artifactDocumentLink(baseUrl, id)}
        />
      )
    }
    // The address may lead out of the workspace. Then the card names the host in place of
    // `detail`.
    case 'research': {
      const { url } = part.value
      return (
        <AnswerLinkCard
          eyebrow="Undersøkelse"
          title="Nuvra undersøker videre"
          detail="Følg kjøringen i Zelto"
          url={resolveAnswerUrl(url, baseUrl)}
          isForeign={isForeignUrl(url, baseUrl)}
        />
      )
    }
    default:
      return null
  }
})

/**
 * Joins an operation with its outcome, which the message keeps separately under the operation's
 * id. While one operation is being pressed, `isBlocked` holds for the others as well, and
 * `isPressing` for the one with that id.
 */
function Operation({ value, message, pressing }: {
  value: unknown
  message: AssistantMessage
  pressing: string | null
}) {
  const { assistant } = useStores()
  const part = useMemo(() => readPart({ kind: 'operation', value }), [value])
  // Leaves out what can't be read as an operation, and narrows the type for the lines below. It
  // has to follow the hooks.
  if (part?.kind !== 'operation') return null
  const { id } = part.value
  // The ids come from the answer, so the lookup takes own keys only: an id such as "toString"
  // would otherwise find an inherited function and pass it on as an outcome.
  const outcomes = message.operationOutcomes
  return (
    <AssistantOperationCard
      operation={part.value}
      outcome={readOutcome(outcomes && Object.hasOwn(outcomes, id) ? outcomes[id] : undefined)}
      isPressing={pressing === id}
      isBlocked={pressing !== null}
      onPress={action => void assistant.getState().pressOperation(message.id, id, action)}
    />
  )
}
