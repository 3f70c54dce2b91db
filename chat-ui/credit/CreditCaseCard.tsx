/*
 * Shows a credit case and, while it is pending, lets those who may decide it do so. The card comes
 * from the credit store by company and case id, and its load error, answer and receipt settle what
 * is drawn. The case found is handed down to the parts that show its status, its facts and its
 * decisions. One decide step is shared by the card and the buttons, so label, error and disabled
 * state follow each other.
 */
import { useRef } from 'react'
import { useStore } from 'zustand'
import type { CreditCase, CreditDecision } from '../../chat-core/api/credit.ts'
import { cardKey } from '../../chat-core/cards/linkCards.ts'
import type { CreditCaseLink } from '../../chat-core/credit/alerts.ts'
import {
  caseFacts, CLOSE, creditDecisionGroups, creditDecisions, creditOutcomeLabel, decisionLines, isCreditDecisionPending,
} from '../../chat-core/credit/cases.ts'
import { customerNoOf, type CaseCard } from '../../chat-core/credit/creditStore.ts'
import { groupThousands } from '../../chat-core/credit/customers.ts'
import { CardButton } from '../cards/controls.tsx'
import { LinkCard, LoadFailure } from '../cards/LinkCard.tsx'
import { CardFacts, ExpandButton } from '../cards/pieces.tsx'
import { firstOf, reasonText, type Reason } from '../cards/ReasonField.tsx'
import { toneInk } from '../cards/tones.ts'
import { useBegun } from '../cards/useBegun.ts'
import { useLinkCompany } from '../cards/useLinkCompany.ts'
import { classes, Column, ErrorLine, Row, Text, TextButton, useFocusKept } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useStores } from '../stores.tsx'
import { ClosureNoticePanel } from './ClosureNoticePanel.tsx'
import styles from './credit.module.css'
import { Receipt } from './Receipt.tsx'
import { ReasonStep } from './ReasonStep.tsx'
import { useShownFor } from './useShownFor.ts'
import { useStep } from './useStep.ts'

export type CreditCaseCardProps = {
  link: CreditCaseLink
  /** The company of the conversation. */
  place: string | null
}

/** A case about a customer who doesn't pay: decided here, or already, by whom and why. */
export function CreditCaseCard({ link, place }: CreditCaseCardProps) {
  const { credit } = useStores()
  const openLink = useOpenLink()
  const company = useLinkCompany(link, place)
  const id = link.caseId
  // Before the store has an entry, the empty card has neither answer nor error and so reads as
  // loading. The fallback stands outside the selector because a new object made inside it would
  // differ at each read and set off render after render.
  const card: CaseCard = useStore(credit, state => state.cases[cardKey(company, id)]) ?? {}
  useShownFor(cardKey(company, id), () => void credit.getState().refreshCase(company, id))
  // Made here and not in Decisions, which goes away when the case is no longer pending. The error
  // line below must outlast it.
  const decide = useStep('decide', company, customerNoOf(card.answer))

  const { answer, loadError, receipt } = card
  // A load error hides even a case that was answered earlier. Band, status and decisions all hang
  // on `found`, so they go with it and only the failure and its retry remain.
  const found = loadError ? undefined : answer?.case
  // The default covers a missing total, and a null one is caught where it is compared. Position 2
  // of 5 gives '2 av 5 venter'; a queue of one, or no position, shows nothing.
  const { position, total = 0 } = answer?.queue ?? {}
  return (
    <LinkCard
      icon="pay"
      label={decide.isBusy ? 'Behandles' : 'Kredittsak'}
      band={found ? bandOf(found) : undefined}
      status={found && <CaseStatus found={found} />}
    >
      {loadError ? <LoadFailure text={loadError} onRetry={() => void credit.getState().loadCase(company, id)} />
        : found ? <CaseBody found={found} context={answer?.context} />
          : <Text as="p" size="meta" tone="muted">Henter saken…</Text>}
      {found && isCreditDecisionPending(found) && (
        answer?.can_decide
          ? <Decisions company={company} id={id} found={found} closure={answer.closure} step={decide} />
          : <Text as="p" size="meta" tone="muted">Du kan lese saken, men ikke avgjøre den. Det krever rollen «approver».</Text>
      )}
      <ErrorLine text={decide.error} />
      <Receipt text={receipt} />
      <footer className={styles.footer}>
        <TextButton role="link" hint="Åpne saken i Zelto" onPress={() => void openLink(link.url)}>
          Åpne i Zelto ↗
        </TextButton>
        {found && position && (total ?? 0) > 1 && <span className={styles.hint}>{position} av {total} venter</span>}
      </footer>
    </LinkCard>
  )
}

/**
 * The failed execution is tested first, so it is red whether or not the case counts as pending.
 * After that a decided case is green whatever the outcome, and a pending one is red only if
 * closing is proposed.
 */
function bandOf(found: CreditCase): string {
  if (found.status === 'exec_failed') return 'var(--bad)'
  if (!isCreditDecisionPending(found)) return 'var(--ok)'
  return found.action === CLOSE ? 'var(--bad)' : 'var(--brand)'
}

/**
 * A pending case shows the proposed action as it is written; otherwise the outcome is shown in
 * capitals.
 */
function CaseStatus({ found }: { found: CreditCase }) {
  const { action, status } = found
  if (isCreditDecisionPending(found)) {
    return <span style={{ color: action === CLOSE ? toneInk('bad') : 'var(--accText)' }}>{action}</span>
  }
  // A rejection counts as settled just like an approval. A status that is neither one of these
  // three nor a failure gets the muted colour.
  const isSettled = status === 'executed' || status === 'approved' || status === 'rejected'
  const color = status === 'exec_failed' ? toneInk('bad') : isSettled ? toneInk('ok') : 'var(--mut)'
  return <span style={{ color }}>{creditOutcomeLabel(status).toUpperCase()}</span>
}

/**
 * Overdue sum and days are red only while a decision is awaited; afterwards the lines about the
 * decision are added instead. Missing days are shown as 0 and a missing customer number as a dash.
 */
function CaseBody({ found, context }: { found: CreditCase; context?: readonly string[] | null }) {
  const isPending = isCreditDecisionPending(found)
  const facts = caseFacts(found)
  const tone = isPending ? 'bad' : undefined
  return (
    <>
      <div>
        <h3 className={classes(styles.title, !isPending && styles.decided)}>
          {found.customer_name || `kunde ${found.customer_no ?? ''}`}
        </h3>
        {facts && <Text as="p" size="meta" tone="muted">{facts}</Text>}
      </div>
      <CardFacts
        items={[
          { label: 'Forfalt', value: `${groupThousands(found.overdue)} kr`, tone },
          { label: 'Dager', value: String(found.max_days_overdue ?? 0), tone },
          { label: 'Grense', value: `${groupThousands(found.credit_limit)} kr` },
          { label: 'Kunde', value: String(found.customer_no ?? '—') },
        ]}
      />
      {found.reason && <Text as="p" size="secondary">{found.reason}</Text>}
      <Evidence items={found.evidence ?? []} />
      {context && context.length > 0 && (
        <div className={styles.context}>{context.map((text, index) => <p key={index}>{text}</p>)}</div>
      )}
      {!isPending && <Text as="div" size="secondary">{decisionLines(found).map((text, index) => <p key={index}>{text}</p>)}</Text>}
    </>
  )
}

/**
 * With 5 items, 3 are shown along with a button for the rest; with exactly 3 there is no button.
 * When expanded, the end of the slice is undefined, which takes all items.
 */
const FEW = 3

function Evidence({ items }: { items: readonly string[] }) {
  const [isExpanded, setIsExpanded] = useBegun('evidence', false)
  return items.length > 0 && (
    <div>
      <ul className={styles.lines}>
        {items.slice(0, isExpanded ? undefined : FEW).map((text, index) => <li key={index}>{text}</li>)}
      </ul>
      {items.length > FEW && (
        <ExpandButton isExpanded={isExpanded} count={items.length} what="punkter" onPress={() => setIsExpanded(!isExpanded)} />
      )}
    </div>
  )
}

type DecisionsProps = {
  company: string
  id: string
  found: CreditCase
  closure: Parameters<typeof ClosureNoticePanel>[0]['closure']
  /**
   * The card's own step, passed in so that an error stays with the card when a choice here is
   * closed.
   */
  step: ReturnType<typeof useStep>
}

/**
 * Has two faces: a button for each decision, and after a press the form for that one with its
 * reason. Each face puts the same ref on its outer box, so the focus has a place to go when one
 * replaces the other.
 */
function Decisions({ company, id, found, closure, step }: DecisionsProps) {
  const [chosen, setChosen] = useBegun<{ decision: CreditDecision; reason: Reason } | null>('decide', null)
  const box = useRef<HTMLDivElement>(null)
  useFocusKept(box)
  const texts = creditDecisions(found.action)
  // A kept choice may no longer be among the decisions for the case's action. The lookup then
  // gives undefined and the buttons show again instead of a form without texts.
  const text = chosen && texts.get(chosen.decision)
  const close = () => setChosen(null)
  if (chosen && text) {
    const { decision, reason } = chosen
    return (
      <div ref={box} tabIndex={-1}>
        <ReasonStep
          step={step}
          title={text.title}
          note={text.note}
          submit={{ title: text.title, kind: text.isDestructive ? 'destructive' : 'primary' }}
          busyTitle="Skriver beslutningen…"
          reasons={text.reasons}
          reason={reason}
          onReason={changed => setChosen({ decision, reason: changed })}
          action={{ kind: 'decide', caseId: id, decision, reason: reasonText(reason) }}
          // What was wrong stays to be read also when the step is over.
          onOver={close}
          onClose={close}
        />
      </div>
    )
  }
  // The safe decisions share a row, where the lead one is primary and the others secondary. Each
  // risky one gets a row to itself and the destructive look.
  const { safe, risky, lead } = creditDecisionGroups(found.action)
  // The `!` relies on every decision in the groups having texts for the same action. One without
  // would throw while rendering.
  const button = (decision: CreditDecision, kind: 'primary' | 'secondary' | 'destructive') => (
    <CardButton
      key={decision}
      grow={kind !== 'secondary'}
      kind={kind}
      title={texts.get(decision)!.title}
      disabled={step.isBusy}
      onPress={() => {
        // An error from an earlier attempt would otherwise stand under the newly opened form.
        step.clearError()
        setChosen({ decision, reason: firstOf(texts.get(decision)!.reasons) })
      }}
    />
  )
  // A closure warning is offered beside the decisions only if the customer wasn't blocked. It has
  // a step of its own, so its `onDone` is what clears an old error of the decide step.
  return (
    <Column ref={box} gap={10} tabIndex={-1}>
      <Row wrap gap="sm">{safe.map(decision => button(decision, decision === lead ? 'primary' : 'secondary'))}</Row>
      {risky.map(decision => <Row key={decision} wrap gap="sm">{button(decision, 'destructive')}</Row>)}
      {!found.was_blocked && (
        <ClosureNoticePanel
          company={company}
          customerNo={String(found.customer_no ?? '')}
          closure={closure}
          caseId={id}
          onDone={step.clearError}
        />
      )}
    </Column>
  )
}
