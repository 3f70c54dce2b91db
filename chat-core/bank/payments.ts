import type { Payment } from '../api/bank.ts'

/** `open` and `working` payments can still be approved. */
export type PaymentClass = 'open' | 'working' | 'done' | 'bad'

const statuses: Readonly<Record<string, readonly [text: string, PaymentClass]>> = {
  RCVD: ['Mottatt av banken', 'open'],
  PDNG: ['Behandles', 'working'],
  ACTC: ['Godkjent teknisk', 'open'],
  ACCP: ['Godkjent', 'open'],
  ACSP: ['Under gjennomføring', 'working'],
  ACSC: ['Gjennomført', 'done'],
  ACWC: ['Godkjent med endring', 'open'],
  ACWP: ['Godkjent, venter', 'open'],
  ACCC: ['Gjennomført og bokført', 'done'],
  RJCT: ['Avvist av banken', 'bad'],
  CANC: ['Kansellert', 'bad'],
  PART: ['Delvis gjennomført', 'working'],
}

export function paymentStatusText(status: string | null | undefined): string {
  const code = status?.trim().toUpperCase() ?? ''
  return (Object.hasOwn(statuses, code) && statuses[code]![0]) || status?.trim() || 'Ukjent status'
}

export function paymentStatusClass(status: string | null | undefined): PaymentClass {
  const code = status?.trim().toUpperCase() ?? ''
  return Object.hasOwn(statuses, code) ? statuses[code]![1] : 'open'
}

export const isPaymentApprovable = ({ status }: Payment) => ['open', 'working'].includes(paymentStatusClass(status))
