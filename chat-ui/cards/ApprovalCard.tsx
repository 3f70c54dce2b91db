import { Fragment, useEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import type { CsApproval } from '../../chat-core/api/approvals.ts'
import {
  approvalContext, approvalRejectReasons, approvalReply, approvalStatusText, approvalTitle, isDecided, shipmentEventText,
  shipmentText, type RejectReason, type ShipmentEvent,
} from '../../chat-core/cards/approval.ts'
import { approvalPlace, cardKey, editedReply, type ApprovalCard as Card } from '../../chat-core/cards/linkCards.ts'
import type { ApprovalLink } from '../../chat-core/cards/links.ts'
import { httpsUrl } from '../../chat-core/cards/reading.ts'
import { Column, ErrorLine, Row, Text, TextArea, TextButton, useFocusKept } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import { CardButton, ChoiceChip } from './controls.tsx'
import { LinkCard, LoadFailure } from './LinkCard.tsx'
import styles from './LinkCard.module.css'
import { CardEyebrow, ExpandButton } from './pieces.tsx'
import { toneInk } from './tones.ts'
import { useLinkCompany } from './useLinkCompany.ts'

/** A reply to a customer that waits for somebody to say yes. It can be changed and decided here. `place`: the company of the conversation. */
export function ApprovalCard({ link, place }: { link: ApprovalLink; place: string | null }) {
  const { linkCards } = useStores()
  const company = useLinkCompany(link, place)
  const id = link.approvalId
  const card: Card = useStore(linkCards, state => state.approvals[cardKey(company, id)]) ?? {}
  const load = () => void linkCards.getState().loadApproval(company, id)
  useEffect(() => void linkCards.getState().refreshApproval(company, id), [linkCards, company, id])

  const { approval, loadError } = card
  const edited = useStore(linkCards, state => (loadError ? editedReply(state, company, id) : undefined))
  return (
    <LinkCard
      icon="inbox"
      label="Til godkjenning"
      status={approval && isDecided(approval) && (
        <span style={{ color: statusInk(approval.status) }}>{approvalStatusText(approval)}</span>
      )}
    >
      {loadError ? <LoadFailure text={loadError} onRetry={load} /> : approval
        ? <Approval card={card} approval={approval} company={company} id={id} />
        : <Text as="p" size="secondary" tone="muted">Henter godkjenningen…</Text>}
      {edited !== undefined && (
        <>
          <CardEyebrow text={UNSENT} />
          <TextArea aria-label="Svartekst" rows={6} maxLines={16} value={edited} readOnly />
        </>
      )}
    </LinkCard>
  )
}

function statusInk(status: string | undefined): string {
  if (status === 'executed' || status === 'approved') return toneInk('ok')
  return status === 'rejected' || status === 'failed' ? toneInk('bad') : 'var(--mut)'
}

function Approval({ card, approval, company, id }: { card: Card; approval: CsApproval; company: string; id: string }) {
  const { linkCards } = useStores()
  const openLink = useOpenLink()
  const [isRejecting, setIsRejecting] = useState(false)
  /** A field that only comes back into sight takes no focus. */
  const [hasBegun, setHasBegun] = useState(false)
  const controls = useRef<HTMLDivElement>(null)
  useFocusKept(controls)
  useToldHere(approvalPlace(company, id))

  const { isSending = false, actionError } = card
  const edited = useStore(linkCards, state => editedReply(state, company, id))
  const context = approvalContext(approval)
  const { subject, draft } = context
  const isPending = approval.status === 'pending'
  const isEditing = isPending && edited !== undefined
  /** Another reply was decided on. This one can still be copied. */
  const isLeftOver = !isPending && !isSending && edited !== undefined
  const shipment = shipmentText(context)
  const tracking = httpsUrl(context.trackingUrl)?.href
  const { decide, editReply } = linkCards.getState()
  return (
    <>
      <h3 className={styles.title}>{approvalTitle(approval)}</h3>
      {subject && <Text as="p" size="secondary">«{subject}»</Text>}
      {shipment && <Text as="p" size="secondary" tone="muted">{shipment}</Text>}
      <Events events={context.events} />
      {!isEditing && (
        <>
          <CardEyebrow text="Utkast til svar" />
          <p className={styles.reply}>{approvalReply(approval) || '—'}</p>
        </>
      )}
      {(isEditing || isLeftOver) && (
        <>
          <CardEyebrow text={isEditing ? 'Rediger svaret' : UNSENT} />
          <TextArea
            aria-label="Svartekst"
            rows={6}
            maxLines={16}
            value={edited}
            readOnly={isSending || isLeftOver}
            autoFocus={hasBegun && isEditing}
            onChange={text => editReply(company, id, text)}
          />
        </>
      )}
      {tracking && (
        <TextButton role="link" className={styles.link} onPress={() => void openLink(tracking)}>Åpne sporing ↗</TextButton>
      )}
      <Column ref={controls} gap={10} tabIndex={-1}>
        {isEditing ? (
          <Row key="edit" wrap gap="sm">
            <CardButton
              grow
              kind="primary"
              title={isSending ? 'Sender…' : 'Send redigert svar'}
              data-costly
              disabled={isSending || !edited.trim()}
              onPress={() => void decide(company, id, { kind: 'edit' })}
            />
            <CardButton title="Angre" disabled={isSending} onPress={() => editReply(company, id, null)} />
          </Row>
        ) : isPending && isRejecting ? (
          <Fragment key="reject">
            <CardEyebrow text="Hvorfor?" />
            <Row wrap gap="sm">
              {(Object.keys(approvalRejectReasons) as RejectReason[]).map(reason => (
                <ChoiceChip
                  key={reason}
                  title={approvalRejectReasons[reason]}
                  data-costly
                  disabled={isSending}
                  onPress={() => void decide(company, id, { kind: 'reject', reason })}
                />
              ))}
            </Row>
            <div><CardButton title="Angre" disabled={isSending} onPress={() => setIsRejecting(false)} /></div>
          </Fragment>
        ) : isPending && (
          <Row key="view" wrap gap="sm">
            <CardButton
              grow
              kind="primary"
              title={isSending ? 'Sender…' : 'Godkjenn og send'}
              data-costly
              disabled={isSending}
              onPress={() => void decide(company, id, { kind: 'approve' })}
            />
            <CardButton
              title="Rediger"
              disabled={isSending}
              onPress={() => {
                editReply(company, id, draft)
                setHasBegun(true)
              }}
            />
            <CardButton title="Avvis" disabled={isSending} onPress={() => setIsRejecting(true)} />
          </Row>
        )}
      </Column>
      <ErrorLine text={actionError} />
    </>
  )
}

const UNSENT = 'Din tekst · ikke sendt'
const FEW_EVENTS = 3

function Events({ events }: { events: readonly ShipmentEvent[] }) {
  const [isExpanded, setIsExpanded] = useState(false)
  return events.length > 0 && (
    <div>
      <ol className={styles.events}>
        {events.slice(0, isExpanded ? undefined : FEW_EVENTS).map((event, index) => (
          <li key={index}>{shipmentEventText(event)}</li>
        ))}
      </ol>
      {events.length > FEW_EVENTS && (
        <ExpandButton
          isExpanded={isExpanded}
          count={events.length}
          what="hendelser"
          onPress={() => setIsExpanded(!isExpanded)}
        />
      )}
    </div>
  )
}
