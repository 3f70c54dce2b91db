/** Cases about customers who don't pay: what can be decided, and the words for it. */
import type { CreditCase, CreditDecision } from '../api/credit.ts'

export const isCreditDecisionPending = ({ status }: CreditCase) => status === 'pending'

/** The recommendation to close the credit. Every other one is less than that. */
export const CLOSE = 'STENG'

export type DecisionText = {
  title: string
  note: string
  /** Closes the customer's credit. */
  isDestructive: boolean
  reasons: readonly string[]
}

/** The decisions on a recommendation, in the order of their buttons. */
export function creditDecisions(recommendation: string | undefined): ReadonlyMap<CreditDecision, DecisionText> {
  return recommendation === CLOSE ? toClose : toWatch
}

const skip: DecisionText = {
  title: 'Utsett saken',
  note: 'Saken lukkes uten konklusjon. Den kommer tilbake ved neste skann.',
  isDestructive: false,
  reasons: ['Venter på svar fra kunden'],
}
const toClose = new Map<CreditDecision, DecisionText>([
  ['approve', {
    title: 'Godkjenn stenging',
    note: 'Kunden sperres i Visma. Beløpet forblir til innfordring.',
    isDestructive: true,
    reasons: ['Forfalt over grensen, ingen betalingsavtale', 'Overført inkasso uten respons', 'Gjentatt mislighold'],
  }],
  ['reject', {
    title: 'Avvis anbefalingen',
    note: 'Kreditten står åpen. Begrunnelsen er den som leses i ettertid.',
    isDestructive: false,
    reasons: ['Betalingsavtale inngått', 'Beløpet er omtvistet', 'Strategisk kunde — bevisst risiko'],
  }],
  ['skip', skip],
])
const toWatch = new Map<CreditDecision, DecisionText>([
  ['block_anyway', {
    title: 'Steng likevel',
    note: 'Du overstyrer regelen. Det lagres som en overstyring.',
    isDestructive: true,
    reasons: ['Ny informasjon fra innfordring', 'Kunden svarer ikke'],
  }],
  ['approve', {
    title: 'Greit — sett',
    note: 'Ingenting skrives til Visma. Saken lukkes som vurdert.',
    isDestructive: false,
    reasons: ['Sett og vurdert — ingen handling nå', 'Betaler etter avtale'],
  }],
  ['skip', skip],
])

/** `lead`: the one that is offered first of all. There is none where that would close somebody's credit. */
export function creditDecisionGroups(recommendation: string | undefined) {
  const decisions = creditDecisions(recommendation)
  const that = (isDestructive: boolean) =>
    [...decisions].filter(([, text]) => text.isDestructive === isDestructive).map(([decision]) => decision)
  const safe = that(false)
  return { safe, risky: that(true), lead: decisions.get('approve')?.isDestructive ? null : safe[0]! }
}

const outcomes: ReadonlyMap<string, readonly [label: string, text: string]> = new Map([
  ['executed', ['Utført', 'Utført — credit_denied = 1 satt i Visma']],
  ['approved', ['Godkjent', 'Godkjent']],
  ['rejected', ['Avvist', 'Avvist — kreditten står åpen']],
  ['skipped', ['Utsatt', 'Utsatt']],
  ['exec_failed', ['Feilet', 'Sperringen feilet — kunden er fortsatt åpen']],
  ['superseded', ['Erstattet', 'Erstattet — situasjonen er endret, ny vurdering i køen']],
])
export const creditOutcomeLabel = (status = '') => outcomes.get(status)?.[0] ?? status
export const creditOutcomeText = (status = '') => outcomes.get(status)?.[1] ?? status

/** Who decided, and why. */
export function decisionLines({ status, decided_by: decider, decision_note: note, error }: CreditCase): string[] {
  const by = decider?.split('@')[0]
  return [
    `${creditOutcomeText(status)}${by ? ` · ${by}` : ''}`,
    ...(note ? [`Begrunnelse: ${note}`] : []),
    ...(error ? [error] : []),
  ]
}

/** What is known of the customer beside the figures. */
export function caseFacts(found: CreditCase): string {
  const { was_blocked: isBlocked, signals, packages_30d: parcels, confidence } = found
  return [
    isCreditDecisionPending(found) && (isBlocked ? 'Sperret' : 'Åpen'),
    signals?.includes('I_INKASSO') && 'Svea',
    (parcels ?? 0) > 0 && `${parcels} pk/30 d`,
    (confidence ?? 0) > 0 && `${confidence} % sikker`,
  ].filter(Boolean).join(' · ')
}
