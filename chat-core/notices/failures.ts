import type { NoticeStore } from './notices.ts'

/** Something that was sent and didn't arrive. A file has its name, a text has none. */
export type Failure = { id: string; name?: string }

export type FailurePlace = {
  /** The screen that shows what failed, and how to try again. */
  place: string
  /** Names it for somebody who is elsewhere. */
  about: string
  /** What didn't happen. */
  done: 'sendt' | 'lastet opp'
}

/** Tells whoever has gone on that something didn't arrive. All that failed at a place is one notice. */
export function tellUnsent(notices: NoticeStore, where: FailurePlace, failure: Failure): void {
  tellAll(notices, where, [...failuresAt(notices, where).filter(({ id }) => id !== failure.id), failure])
}

/** It is being tried again, was taken away, or has arrived after all. */
export function withdrawUnsent(notices: NoticeStore, where: FailurePlace, id: string): void {
  const known = failuresAt(notices, where)
  const left = known.filter(one => one.id !== id)
  if (left.length === known.length) return
  if (left.length > 0) tellAll(notices, where, left)
  else notices.getState().dismiss(where.place)
}

/** The place has another name from now on. */
export function moveUnsent(notices: NoticeStore, from: string, to: string): void {
  const { notices: shown, dismiss, show } = notices.getState()
  const notice = shown.find(({ key }) => key === from)
  if (!notice) return
  dismiss(from)
  show({ ...notice, key: to }, 0)
}

/** What the person has read and closed is told no more. */
const failuresAt = (notices: NoticeStore, { place }: FailurePlace) =>
  notices.getState().notices.find(({ key }) => key === place)?.failures ?? []

function tellAll(notices: NoticeStore, { place, about, done }: FailurePlace, failures: readonly Failure[]): void {
  const [{ name = 'En melding' }] = failures as [Failure]
  const kind = failures.every(one => one.name) ? 'filer' : 'meldinger'
  const what = failures.length > 1 ? `${failures.length} ${kind}` : name
  notices.getState().tell({ place, about, text: `${what} ble ikke ${done}.`, tone: 'error', failures })
}
