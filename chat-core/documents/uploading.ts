/** Files on their way into a company's inbox for documents. */
import { FileChanged, ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { sendInboxFile } from '../api/documentInbox.ts'
import { errorText } from '../api/errorText.ts'
import type { PickedFile } from '../api/types.ts'
import { sleep, systemClock, type Clock } from '../clock.ts'
import { runWithConcurrency } from '../flights.ts'
import { namesText } from '../text/names.ts'

export const inboxFileTypes = 'application/pdf,image/png,image/jpeg,image/webp'

/**
 * A type that the picker names decides alone: "a.pdf" sent as text/plain is refused. Only a
 * missing type or the general application/octet-stream lets the ending of the name decide.
 */
export function isAcceptedUpload({ name, type }: Pick<PickedFile, 'name' | 'type'>): boolean {
  const known = type?.toLowerCase()
  if (known && known !== 'application/octet-stream') return inboxFileTypes.split(',').includes(known)
  return /\.(pdf|png|jpe?g|webp)$/i.test(name)
}

export type UploadFailure = { name: string; reason: string }
export type InboxUploadResult = {
  message: string
  error: string
  uploaded: number
  /** Files that the server didn't take. They may be sent again. */
  again: readonly PickedFile[]
  /** Names of all that didn't arrive, those included that were never sent. */
  missing: readonly string[]
}

type Batch = {
  /** Asked before each file: false ends the batch. */
  alive?: () => boolean
  onProgress?: (uploaded: number, total: number) => void
  clock?: Clock
}

const RESEND_AFTER_MS = [1000, 4000, 10_000]
const LONGEST_WAIT_MS = 15_000

/** Never rejects for a single file: its reason stands in `error`. */
export async function uploadInboxDocuments(
  client: ApiClient,
  company: string,
  files: readonly PickedFile[],
  { alive = () => true, onProgress, clock = systemClock }: Batch = {},
): Promise<InboxUploadResult> {
  const refused = files.filter(file => !isAcceptedUpload(file))
  const failures: UploadFailure[] = refused.map(({ name }) => ({ name, reason: 'bare PDF og bilder (JPG, PNG, WebP) kan lastes opp' }))
  const again: PickedFile[] = []
  const unsent: PickedFile[] = []
  let uploaded = 0
  let duplicates = 0
  await runWithConcurrency(
    files.filter(isAcceptedUpload),
    async file => {
      // Once the batch has ended, the remaining files run through here unsent. They get no reason
      // in `error` and aren't in `again`; only `missing` names them.
      if (!alive()) return void unsent.push(file)
      try {
        const { duplicate } = await uploadInboxDocument(client, company, file, { alive, clock })
        uploaded += 1
        // A duplicate counts as uploaded too, so `duplicates` is a part of `uploaded` and not
        // added to it.
        duplicates += Number(duplicate)
      } catch (error) {
        const reason = isBusy(error) ? 'Serveren var opptatt og tok ikke imot filen.' : errorText(error, 'Opplastingen feilet.')
        failures.push({ name: file.name, reason })
        // Files refused for their type never get here, so they aren't offered again, and neither
        // is one that has changed.
        if (!(error instanceof FileChanged)) again.push(file)
      }
      // Also called after a failure, with the count unchanged. The total includes refused files,
      // so the count may end below it.
      if (alive()) onProgress?.(uploaded, files.length)
    },
    { concurrency: 3 },
  )
  return {
    uploaded,
    again,
    missing: [...failures, ...unsent].map(({ name }) => name),
    message: uploadSummaryText(uploaded, files.length, duplicates),
    error: uploadFailureText(failures, files.length),
  }
}

/** Sends it again while the server is busy, up to three times. */
async function uploadInboxDocument(
  client: ApiClient,
  company: string,
  file: PickedFile,
  { alive, clock }: { alive: () => boolean; clock: Clock },
): Promise<{ duplicate: boolean }> {
  // Three rounds of sending and waiting, then a last attempt after the loop whose error goes
  // straight to the caller: four sends at most.
  for (const delay of RESEND_AFTER_MS) {
    try {
      return await sendInboxFile(client, company, file)
    } catch (error) {
      if (!isBusy(error) || !alive()) throw error
    }
    // Waits for the rate limit when that is longer than the delay, but no more than 15 seconds for
    // it. In the first round a remaining 6000 waits 6000, 60000 waits 15000, and 0 waits 1000.
    await sleep(clock, Math.max(delay, Math.min(client.gate.rateLimitRemaining(), LONGEST_WAIT_MS)))
    // The batch may have ended during the wait. Status 0 counts as busy, so the caller puts the
    // file in `again`.
    if (!alive()) throw new ZeltoHttpError(0, 'the batch has ended')
  }
  return sendInboxFile(client, company, file)
}

/**
 * Status 0 stands for no answer. Errors that aren't a `ZeltoHttpError` count as busy too, so they
 * are also retried.
 */
const isBusy = (error: unknown) =>
  !(error instanceof ZeltoHttpError) || [0, 429, 502, 503, 504].includes(error.status)

export function uploadSummaryText(uploaded: number, total: number, duplicates: number): string {
  if (uploaded === 0) return ''
  const text = `${uploaded} av ${total} dokumenter lastet opp. Dokumentene leses automatisk i bakgrunnen.`
  return duplicates > 0 ? `${text} ${duplicates} lå allerede i innboksen.` : text
}

/** Says each reason once, with the files that it is about. */
export function uploadFailureText(failures: readonly UploadFailure[], total: number): string {
  // A `Map` keeps the order in which reasons first came, so refused types stand first.
  const byReason = new Map<string, string[]>()
  for (const { name, reason } of failures) byReason.set(reason, [...(byReason.get(reason) ?? []), name])
  const groups = [...byReason].map(([reason, names]) => `${namesText(names)}: ${reason}`)
  // The count leads only when several files failed; a single failure is told by its name and
  // reason alone.
  const count = failures.length > 1 ? [`${failures.length} av ${total} filer ble ikke lastet opp.`] : []
  return [...count, ...groups].join(' · ')
}
