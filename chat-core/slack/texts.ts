import { ZeltoHttpError } from '../api/client.ts'
import { toldBy } from '../api/errorText.ts'
import type { SlackConversation } from '../api/slack.ts'
import { formatClock } from '../text/dates.ts'
import { isRecord } from '../values.ts'

/** In the order of the list. */
export const slackKinds = [
  { kind: 'im', label: 'Direktemelding', group: 'Direktemeldinger' },
  { kind: 'mpim', label: 'Gruppe', group: 'Grupper' },
  { kind: 'private', label: 'Privat kanal', group: 'Private kanaler' },
  { kind: 'public', label: 'Kanal', group: 'Kanaler' },
] as const

export const slackKindLabel = (kind: string | undefined) => slackKinds.find(one => one.kind === kind)?.label ?? 'Samtale'

/** Channels are known by their sign. */
export const slackTitle = ({ kind, title }: SlackConversation) =>
  `${kind === 'public' || kind === 'private' ? '#' : ''}${title ?? ''}`

export const slackTimeText = formatClock

const errorTexts: ReadonlyMap<string | undefined, string> = new Map([
  ['needs_reconnect', 'Slack-tilkoblingen er borte. Koble til på nytt.'],
  ['rate_limited', 'Slack ber oss vente litt. Prøv igjen om et øyeblikk.'],
  ['not_connected', 'Ingen Slack-konto er koblet til.'],
])

/** What the server told, unless it told nothing that people could read. */
export function slackErrorText(error: unknown, fallback: string): string {
  if (!(error instanceof ZeltoHttpError)) return fallback
  return errorTexts.get(error.code) ?? (toldBy(error, 'error') || fallback)
}

/** The seconds that Slack wants to be left alone. */
export function slackRetryAfter(error: unknown): number | null {
  const seconds = error instanceof ZeltoHttpError && isRecord(error.body) ? error.body['retry_after'] : null
  return typeof seconds === 'number' && seconds > 0 ? seconds : null
}
