/*
 * Decides which customer signals reach a growth channel, and turns a written wish into a proposed
 * change of that choice. The signals are a fixed list; `reaching` filters it by the channel's
 * values and the day, and previewOf, lastRun and suggest build on the result. suggest reads the
 * wish into a patch, runs it through `change` and compares what gets through before and after, and
 * suggestionCard makes a message of that. Nothing is stored here: the proposed values travel
 * inside the card's button.
 */
import { calendarWeekday } from '../../../common/calendarDays.ts'
import { dayIn, TIMEZONE } from '../../core/norwegianTime.ts'
import { change, type Setting, type Values } from './settings.ts'

type Signal = { client_id: number; name: string; signal: 'more' | 'less' | 'stopped'; percent: number; amount: number }

const KINDS = [
  { value: 'more', label: 'Bestiller mer' },
  { value: 'less', label: 'Bestiller mindre' },
  { value: 'stopped', label: 'Har sluttet' },
]

/** What the bakery's customers did lately, against the month before. */
const SIGNALS: readonly Signal[] = [
  { client_id: 10021, name: 'Hotell Utsikten', signal: 'more', percent: 34, amount: 18_400 },
  { client_id: 10034, name: 'Kafé Måken', signal: 'more', percent: 12, amount: 2_300 },
  { client_id: 10040, name: 'Fjellstua', signal: 'less', percent: 28, amount: 6_200 },
  { client_id: 10052, name: 'Moa Kantine', signal: 'stopped', percent: 100, amount: 12_900 },
  { client_id: 10058, name: 'Brygga Bistro', signal: 'more', percent: 8, amount: 900 },
  { client_id: 10063, name: 'Sjøgata Bakgård', signal: 'less', percent: 9, amount: 1_100 },
  { client_id: 10071, name: 'Kiosken på kaia', signal: 'stopped', percent: 100, amount: 1_400 },
  { client_id: 10077, name: 'Aksla Turisthytte', signal: 'more', percent: 22, amount: 3_100 },
  { client_id: 10082, name: 'Nørvøy Nærbutikk', signal: 'less', percent: 17, amount: 4_800 },
  { client_id: 10090, name: 'Spjelkavik Idrettslag', signal: 'stopped', percent: 100, amount: 700 },
  { client_id: 10094, name: 'Volsdalen Barnehage', signal: 'more', percent: 41, amount: 1_900 },
  { client_id: 10099, name: 'Parken Selskapslokale', signal: 'less', percent: 36, amount: 9_500 },
]

/**
 * The stored value is the label in lower case, so `first` of the `days` setting has to be written
 * that way.
 */
const DAYS = ['Mandag', 'Tirsdag', 'Onsdag', 'Torsdag', 'Fredag'].map(label => ({ value: label.toLowerCase(), label }))

export const GROWTH_SETTINGS: readonly Setting[] = [
  {
    key: 'signals',
    kind: 'multi',
    label: 'Signaler',
    section: 'Hva',
    options: KINDS,
    empty_label: 'Ingen signaler, så kanalen er stille.',
    first: ['more', 'less', 'stopped'],
  },
  {
    key: 'excluded_clients',
    kind: 'numbers',
    label: 'Kunder som holdes ute',
    section: 'Hva',
    hint: 'Kundenumre.',
    empty_label: 'Ingen kunder holdes ute.',
    first: [10040],
  },
  { key: 'percent', kind: 'number', label: 'Terskel', section: 'Hvor mye', suffix: '%', step: 5, first: 20 },
  {
    key: 'amount',
    kind: 'number',
    label: 'Minste beløp',
    section: 'Hvor mye',
    hint: 'Det endringen betyr i måneden.',
    suffix: 'kr',
    first: 5000,
  },
  {
    key: 'days',
    kind: 'multi',
    label: 'Leveres',
    section: 'Når',
    options: DAYS,
    empty_label: 'Ingen dager, så ingenting leveres.',
    first: ['mandag', 'torsdag'],
  },
]

const dayText = (at: number) => new Intl.DateTimeFormat('nb-NO', { timeZone: TIMEZONE, day: 'numeric', month: 'long' }).format(at)
/** Deliveries of the weekend are counted on Monday; until then half of the customers would seem to have stopped. */
const isUncounted = (at: number) => calendarWeekday(dayIn(TIMEZONE, at)) >= 5

/**
 * A signal has to pass every test, and a signal exactly at a threshold passes it. With the first
 * values three of the twelve get through on a weekday: 10021, 10052 and 10099. On a Saturday only
 * 10021 is left, as the other two are `stopped` and `less`.
 */
function reaching(values: Values, at: number): Signal[] {
  const { amount, excluded_clients: excluded, percent, signals } = values
  return SIGNALS.filter(one =>
    (signals as string[]).includes(one.signal)
    && !(excluded as number[]).includes(one.client_id)
    && one.percent >= (percent as number)
    && one.amount >= (amount as number)
    && (one.signal === 'more' || !isUncounted(at)))
}

export function previewOf(values: Values, at: number) {
  return {
    current: reaching(values, at).length,
    total: SIGNALS.length,
    measured_on: dayText(at),
    churn_suppressed: isUncounted(at),
    churn_reason: isUncounted(at) ? 'tallene for helgen kommer mandag.' : null,
  }
}

/** The delivery before today's. */
export function lastRun(values: Values, at: number) {
  // The count is worked out with the values passed in, not read from a log. On a Monday `before`
  // falls on the Sunday, when only `more` signals count: 1 with the first values, not 3.
  const before = at - 24 * 3_600_000
  return { last_run_on: dayText(before), sent: reaching(values, before).length, summarised: 2, failed: 0 }
}

/** Settings for what somebody wrote, and what they would do. Null when nothing of it was understood. */
export function suggest(question: string, values: Values, at: number) {
  const patch: Record<string, unknown> = {}
  const understood: string[] = []
  const unsupported: string[] = []
  // Each part is read on its own, so «ikke» excludes just the customer named in the same part. A
  // part that adds nothing to `understood` ends up in `unsupported`.
  for (const part of question.split(/[.,;!?\n]+|\s(?:og|men|samt)\s/).map(one => one.trim()).filter(Boolean)) {
    const said = part.toLowerCase()
    const before = understood.length
    const customer = SIGNALS.find(({ name }) => said.includes(name.toLowerCase()))
    if (customer && /\bikke\b/.test(said)) {
      // Goes on from the patch if an earlier part has excluded somebody already, or that one would
      // be lost. Taking the id out before adding it keeps it from standing there twice: [10040]
      // and a «ikke» for 10021 give [10040, 10021].
      const excluded = (patch.excluded_clients ?? values.excluded_clients) as number[]
      patch.excluded_clients = [...excluded.filter(id => id !== customer.client_id), customer.client_id]
      understood.push(`ikke ${customer.name}`)
    } else {
      if (/\bstore\b/.test(said)) {
        patch.amount = 10_000
        understood.push('store kunder')
      }
      for (const [word, kind, text] of [['sluttet', 'stopped', 'de som har sluttet'], ['mindre', 'less', 'de som bestiller mindre']] as const) {
        if (!said.includes(word)) continue
        // Begins with an empty list, not with the channel's present signals, so the kinds that are
        // named replace them. «Sluttet» and «mindre» together give `stopped` and `less`, and
        // `more` falls out.
        patch.signals = [...((patch.signals as string[] | undefined) ?? []), kind]
        understood.push(text)
      }
    }
    if (understood.length === before) unsupported.push(part)
  }
  if (understood.length === 0) return null
  // Throws a Refusal when the patch doesn't fit, for example when the wish would exclude a 51st
  // customer.
  const { changed, values: config } = change(GROWTH_SETTINGS, values, patch)
  // Both lists hold the very objects of SIGNALS, so `removed` can compare them with `includes`.
  const now = reaching(values, at)
  // With the first values on a weekday, «store» raises the amount from 5000 to 10 000 and takes
  // out 10099 with its 9500. The sentence then says 2 of 12, against 3 now.
  const then = reaching(config, at)
  return {
    understood: understood.join(', '),
    preview: {
      sentence: `${then.length} av ${SIGNALS.length} signaler ville nådd kanalen, mot ${now.length} nå.`,
      removed: now.filter(one => !then.includes(one)).map(({ client_id, name, signal }) => ({
        client_id, signal, name, signal_label: KINDS.find(({ value }) => value === signal)!.label,
      })),
    },
    changed,
    unsupported: unsupported.join(', ') || null,
    config,
  }
}

/** The suggestion for all in the channel. Whoever may change the settings takes it from here. */
export const suggestionCard = (
  { changed, config, preview, understood }: NonNullable<ReturnType<typeof suggest>>,
  channel: { company: string; id: string; revision: number },
) => ({
  fallback: `Forslag til kanalen: ${understood}`,
  blocks: [
    { type: 'heading', eyebrow: 'Forslag til kanalen', title: `«${understood}»`, tone: 'brand' },
    { type: 'text', text: preview.sentence },
    ...(changed.length > 0 ? [{ type: 'bullets', items: changed }] : []),
    {
      type: 'actions',
      items: [
        ...(changed.length > 0 ? [{
          kind: 'post',
          title: 'Bruk denne',
          style: 'primary',
          path: `/api/team-chat/conversations/${channel.id}/growth/apply`,
          body: { company: channel.company, config, revision: channel.revision },
          confirm: { title: 'Innstillingene gjelder for alle i kanalen.', confirmTitle: 'Bruk for kanalen' },
          success: 'Innstillingene er endret',
        }] : []),
        { kind: 'settings', title: 'Se innstillingene', screen: 'client-growth' },
      ],
    },
  ],
})
