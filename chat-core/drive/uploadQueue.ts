import { createStore, type StoreApi } from 'zustand/vanilla'
import { cancelUploadSession, uploadDriveFile, uploadVersion } from '../api/drive.ts'
import { FileChanged, ZeltoHttpError, type ApiClient } from '../api/client.ts'
import { clearSessionExpiredErrors, driveErrorText } from '../api/driveErrors.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import type { PickedFile } from '../api/types.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { systemClock, type Clock } from '../clock.ts'
import { lookForLost, mayHaveLeft, watchLine } from '../lostAnswers.ts'
import { tellUnsent, withdrawUnsent, type FailurePlace } from '../notices/failures.ts'
import type { NoticeStore } from '../notices/notices.ts'
import { newUuid } from '../uuid.ts'
import { binUploaded, findUploaded, isOwnFile } from './arrivals.ts'
import { listUploaded, patchDriveFile, unlistDriveFiles, type DriveLists } from './records.ts'
import { uploadResumable, type KeptUpload, type LendFile } from './resumableUpload.ts'

export type UploadItem = {
  id: string
  spaceId: string
  /** Null is the room's root. */
  folderId: string | null
  /** Set when the file becomes a new version of this document; `revision` is the one that was read last. */
  fileId: string | null
  revision: number | null
  name: string
  /** In bytes; 0 while nobody knows it. */
  size: number
  status: 'queued' | 'running' | 'done' | 'failed' | 'cancelled'
  /** Bytes of the running attempt. */
  sent: number
  total: number
  /** Attempts since the person last asked for it. */
  attempt: number
  /** The line was bad, and it is tried again by itself. */
  isRetried: boolean
  /** Cancelled: it runs until it is certain that the server hasn't got it, or until that is undone. */
  isCancelling: boolean
  /** The file has changed on the disk, so that it can't be tried again. */
  hasChanged: boolean
  error: string | null
  /** What the file has become. */
  result: DriveFile | null
}

export type UploadState = {
  /** In the order in which they were added. */
  items: readonly UploadItem[]
  /** Answers the ids of the new items. */
  add(files: readonly PickedFile[], target: { spaceId: string; folderId: string | null }): string[]
  addVersion(file: PickedFile, target: { spaceId: string; fileId: string; revision: number }): string
  /** Begins anew with a failed upload. */
  retry(id: string): void
  cancel(id: string): void
  /** Takes away all that neither waits nor runs. */
  clearFinished(): void
}
export type UploadQueue = StoreApi<UploadState>

/** The list of uploads. */
export const transfers: FailurePlace = { place: 'drive-transfers', about: 'Filer', done: 'lastet opp' }

const AT_ONCE = 3
const ATTEMPTS = 5
/** Larger files go in pieces, so that a cut costs one piece. */
const LARGEST_AT_ONCE = 8 * 1_048_576
/** Progress that comes faster than anybody can see it would only redraw. */
const PROGRESS_MS = 50

/** What an item needs beside what the screens see. An item without one can't be sent any more. */
type Job = {
  file: PickedFile
  /** Attempts since the person last asked for it. */
  attempts: number
  /** An attempt must not begin before this. */
  notBefore: number
  cancel: AbortController
  kept: KeptUpload | null
  /** When the first attempt began, by this machine's clock. */
  since: number
  /** From 0 to 1. At the end the server makes a document of it, whether anybody waits or not. */
  progress: number
  /** An attempt had left whole and got no answer. */
  isLost: boolean
  isCancelled: boolean
}

type QueueWorld = DriveLists & { notices: NoticeStore; lendFile?: LendFile; clock?: Clock; random?: () => number }

/** Files on their way into rooms: a few at once, tried again when the line is bad. */
export function createUploadQueue(
  chat: ChatStore,
  { drive, driveViews, notices, lendFile = async () => null, clock = systemClock, random = Math.random }: QueueWorld,
): UploadQueue {
  const lists = { drive, driveViews }
  const jobs = new Map<string, Job>()
  /** The documents that uploads have become. */
  const results = new Set<string>()
  /** Unknown until the first large file has been tried. */
  let canResume: boolean | null = null
  let timer: unknown
  let progressTimer: unknown
  const progress = new Map<string, { sent: number; total: number }>()

  return createStore<UploadState>()((set, get) => {
    const find = (id: string) => get().items.find(item => item.id === id)

    function change(id: string, changes: Partial<UploadItem>): void {
      progress.delete(id)
      set(({ items }) => ({ items: items.map(item => (item.id === id ? { ...item, ...changes } : item)) }))
    }

    /** However many reports come, and for however many files, they are one change. */
    function report(id: string, sent: number, total: number): void {
      progress.set(id, { sent, total: total || find(id)?.total || 0 })
      progressTimer ??= clock.setTimeout(() => {
        progressTimer = undefined
        const news = new Map(progress)
        progress.clear()
        if (news.size === 0) return
        set(({ items }) => ({ items: items.map(item => (news.has(item.id) ? { ...item, ...news.get(item.id) } : item)) }))
      }, PROGRESS_MS)
    }

    /** Starts what may run now, and comes back for what has to wait. */
    function pump(): void {
      clock.clearTimeout(timer)
      let next = Infinity
      for (const { id, status } of get().items) {
        const job = jobs.get(id)
        if (status !== 'queued' || !job) continue
        if (job.notBefore > clock.now()) next = Math.min(next, job.notBefore)
        else if (get().items.filter(item => item.status === 'running' && !item.isCancelling).length < AT_ONCE) void run(id, job)
        else return
      }
      if (next < Infinity) timer = clock.setTimeout(pump, next - clock.now())
    }

    async function run(id: string, job: Job): Promise<void> {
      job.attempts += 1
      job.cancel = new AbortController()
      job.progress = 0
      job.since ||= Date.now()
      change(id, { status: 'running', attempt: job.attempts, isRetried: false, sent: 0, error: null })
      // The attempt ends with the login that it began with.
      const { client } = chat.getState()
      const mayBeLost = watchLine(chat)
      const item = find(id)!
      const isWanted = () => jobs.get(id) === job
      try {
        const file = await send(client, item, job)
        if (job.isCancelled) void takeBack(item, job, client, file)
        else if (isWanted()) finish(item, file)
      } catch (error) {
        job.isLost ||= progressOf(job) >= 1 && mayBeLost(error)
        if (job.isCancelled) return void takeBack(item, job, client)
        if (!isWanted()) return
        if (mayHelpToRetry(error) && job.attempts < ATTEMPTS) {
          job.notBefore = clock.now() + Math.max(uploadBackoffMs(job.attempts, random()), client.gate.rateLimitRemaining())
          return change(id, { status: 'queued', isRetried: true })
        }
        const arrived = job.isLost ? await findArrived(client, item, job).catch(() => undefined) : undefined
        if (job.isCancelled) return void takeBack(item, job, client, arrived)
        if (!isWanted()) return
        if (arrived) return finish(item, arrived)
        const hasChanged = error instanceof FileChanged
        if (hasChanged) forget(id, client)
        const text = driveErrorText(error, `Kunne ikke laste opp ${job.file.name}.`)
        change(id, { status: 'failed', error: text, hasChanged })
        tellUnsent(notices, transfers, { id, name: item.name })
      } finally {
        pump()
      }
    }

    function finish(item: UploadItem, file: DriveFile): void {
      const { id } = item
      results.add(file.file_id)
      jobs.delete(id)
      change(id, { status: 'done', isCancelling: false, sent: find(id)!.total, result: file })
      drive.setState(clearSessionExpiredErrors(drive.getState()))
      show(item, file)
    }

    /** Ends what was cancelled. What has become a new document all the same goes to the bin; a version stays. */
    async function takeBack(item: UploadItem, job: Job, client: ApiClient, made?: DriveFile): Promise<void> {
      const { id, fileId } = item
      const isWanted = () => jobs.get(id) === job
      let file = made
      if (!file && job.isLost) {
        if (isWanted()) change(id, { status: 'running', isCancelling: true, error: null })
        file = await lookForLost(() => findArrived(client, item, job), { clock })
      }
      const mayBin = file && !fileId && (made !== undefined || (await isOwnFile(client, file)))
      const isGone = !file || (mayBin && (await binUploaded(client, file, clock)))
      if (!isWanted()) return
      if (file && !isGone) return finish(item, file)
      if (file) unlistDriveFiles(lists, [file.file_id])
      forget(id, client)
      change(id, { status: 'cancelled', isCancelling: false, error: null })
    }

    const findArrived = (client: ApiClient, item: UploadItem, { since }: Job) =>
      findUploaded(client, { ...item, since }, file => results.has(file.file_id))

    async function send(client: ApiClient, item: UploadItem, job: Job): Promise<DriveFile> {
      const { id, spaceId, folderId, fileId, revision } = item
      const { file } = job
      const { signal } = job.cancel
      const onProgress = (sent: number, total: number) => {
        job.progress = total > 0 ? sent / total : 0
        if (jobs.get(id) === job && !signal.aborted) report(id, sent, total)
      }
      if (fileId) return uploadVersion(client, fileId, file, { revision: revision ?? 0, onProgress, signal })
      if (file.blob && file.blob.size > LARGEST_AT_ONCE && canResume !== false) {
        const { name, type, blob: bytes } = file
        const keep = (upload: KeptUpload | null) => void (job.kept = upload)
        const resumable = { spaceId, folderId, name, type, bytes, lendFile, key: id, kept: job.kept, keep, onProgress, signal }
        const made = await uploadResumable(client, resumable)
        canResume = made !== null
        if (made) return made
      }
      return uploadDriveFile(client, spaceId, file, { folderId, key: id, onProgress, signal })
    }

    function show({ spaceId, folderId, fileId }: UploadItem, file: DriveFile): void {
      if (!fileId) return listUploaded(drive, { spaceId, folderId }, file)
      patchDriveFile(lists, file)
      if (drive.getState().activeId === fileId) void drive.getState().loadVersions()
    }

    /** The file isn't needed any more, and neither is what the server has of it. */
    function forget(id: string, client = chat.getState().client): void {
      const kept = jobs.get(id)?.kept
      jobs.delete(id)
      if (kept) cancelUploadSession(client, kept.id).catch(() => undefined)
    }

    function enqueue(file: PickedFile, target: Pick<UploadItem, 'spaceId' | 'folderId' | 'fileId' | 'revision'>): UploadItem {
      // The id is also the key under which the server recognises the file, in every attempt.
      const id = newUuid()
      jobs.set(id, {
        file, attempts: 0, notBefore: 0, cancel: new AbortController(), kept: null, since: 0, progress: 0, isLost: false,
        isCancelled: false,
      })
      const size = file.size ?? 0
      return {
        id, ...target, name: file.name, size, status: 'queued', sent: 0, total: size, attempt: 0, isRetried: false,
        isCancelling: false, hasChanged: false, error: null, result: null,
      }
    }

    function append(added: readonly UploadItem[]): string[] {
      set(({ items }) => ({ items: [...items, ...added] }))
      pump()
      return added.map(item => item.id)
    }

    onAccountChange(chat, () => {
      const isCut = hasActiveUploads(get().items)
      const running = [...jobs.values()]
      jobs.clear()
      progress.clear()
      clock.clearTimeout(timer)
      if (get().items.length > 0) set({ items: [] })
      // A cancelled one is still to be undone, with the login that it began with.
      for (const { cancel, isCancelled } of running) if (!isCancelled) cancel.abort()
      if (!isCut) return
      const text = 'Kontoen ble byttet før filen ble sendt.'
      notices.getState().show({ key: 'drive-uploads', text, tone: 'error', retrying: false })
    })

    return {
      items: [],
      add: (files, target) => append(files.map(file => enqueue(file, { ...target, fileId: null, revision: null }))),
      addVersion: (file, target) => append([enqueue(file, { ...target, folderId: null })])[0]!,

      retry(id) {
        const job = jobs.get(id)
        if (find(id)?.status !== 'failed' || !job) return
        job.attempts = 0
        job.notBefore = 0
        withdrawUnsent(notices, transfers, id)
        change(id, { status: 'queued', isRetried: false, sent: 0, error: null })
        pump()
      },

      cancel(id) {
        const item = find(id)
        const job = jobs.get(id)
        if (!item || !job || job.isCancelled) return
        job.isCancelled = true
        if (item.status !== 'running') return void takeBack(item, job, chat.getState().client)
        change(id, { isCancelling: true })
        pump()
        void mayHaveLeft(() => progressOf(job), clock).then(hasLeft => hasLeft || job.cancel.abort())
      },

      clearFinished() {
        const kept = get().items.filter(isActive)
        for (const { id } of get().items.filter(item => !isActive(item))) {
          withdrawUnsent(notices, transfers, id)
          forget(id)
        }
        set({ items: kept })
      },
    }
  })
}

/** A large file becomes a document only when its last piece was confirmed. */
const progressOf = ({ file, kept, progress }: Job) => (kept ? kept.received / file.blob!.size : progress)

const isActive = ({ status }: UploadItem) => status === 'queued' || status === 'running'

export const hasActiveUploads = (items: readonly UploadItem[]) => items.some(isActive)

/** How many have arrived, and how many failed. */
export function transfersSummary(items: readonly UploadItem[]): string {
  const count = (status: UploadItem['status']) => items.filter(item => item.status === status).length
  const failed = count('failed')
  return `${count('done')} av ${items.length}${failed > 0 ? ` · ${failed} feilet` : ''}`
}

/** Longer after each attempt, and never the same for many who were cut at once. */
export const uploadBackoffMs = (attempt: number, random: number) =>
  Math.min(1000 * 2 ** Math.max(0, attempt - 1), 8000) + Math.floor(random * 400)

/** What the server has refused stays refused. */
const mayHelpToRetry = (error: unknown) => !(error instanceof ZeltoHttpError) || error.isTransient
