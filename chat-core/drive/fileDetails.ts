import { getSharedIn, listFileActivity } from '../api/drive.ts'
import { driveErrorText } from '../api/driveErrors.ts'
import type { DriveActivityEvent, DriveSharedIn } from '../api/driveRecords.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ViewsWorld } from './views.ts'

export type DetailFields = {
  /** Whose activity this is. */
  activityFor: string | null
  activity: readonly DriveActivityEvent[]
  activityLoading: boolean
  activityError: string | null
  /** The document in the inspector, and the conversations that it was shared in. */
  sharedInFor: string | null
  sharedIn: readonly DriveSharedIn[]
  sharedInLoading: boolean
  /** The same for every document that somebody has asked about. */
  sharedInByFile: Readonly<Record<string, readonly DriveSharedIn[]>>
}

export type DetailActions = {
  loadActivity(fileId: string): Promise<void>
  loadSharedIn(fileId: string): Promise<void>
  /** For the rows of a list: asks about each document once. */
  loadSharedInMany(fileIds: readonly string[]): Promise<void>
  /** They were shared anew. */
  forgetSharedIn(fileIds: readonly string[]): void
}

export const noDetails: DetailFields = {
  activityFor: null,
  activity: [],
  activityLoading: false,
  activityError: null,
  sharedInFor: null,
  sharedIn: [],
  sharedInLoading: false,
  sharedInByFile: {},
}

const ASKED_AT_ONCE = 4

/** What has happened with a document, and where it was shared. */
export function createFileDetails({ chat, driveViews, driveUserNames }: ViewsWorld): DetailActions {
  const { getState: get, setState: set } = driveViews
  /** Names the account too: the next one asks for itself. */
  const asking = new Set<string>()

  const actions: DetailActions = {
    async loadActivity(fileId) {
      const isSameAccount = sameAccount(chat.getState)
      const isWanted = () => isSameAccount() && get().activityFor === fileId
      set({ activityFor: fileId, activity: [], activityLoading: true, activityError: null })
      try {
        const activity = await listFileActivity(chat.getState().client, fileId)
        if (!isSameAccount()) return
        driveUserNames.getState().learn(activity.map(event => [event.actor_user_id, event.actor_label]))
        if (isWanted()) set({ activity, activityLoading: false })
      } catch (error) {
        const activityError = driveErrorText(error, 'Kunne ikke hente aktiviteten.')
        if (isWanted()) set({ activityLoading: false, activityError })
      }
    },

    async loadSharedIn(fileId) {
      const isSameAccount = sameAccount(chat.getState)
      set({ sharedInFor: fileId, sharedIn: [], sharedInLoading: true })
      const sharedIn = await getSharedIn(chat.getState().client, fileId).catch(() => null)
      if (!isSameAccount()) return
      if (sharedIn) set(({ sharedInByFile }) => ({ sharedInByFile: { ...sharedInByFile, [fileId]: sharedIn } }))
      if (get().sharedInFor === fileId) set({ sharedInLoading: false, ...(sharedIn && { sharedIn }) })
    },

    async loadSharedInMany(fileIds) {
      const { adoption } = chat.getState()
      const isSameAccount = sameAccount(chat.getState)
      const keyOf = (fileId: string) => `${adoption}|${fileId}`
      const unknown = [...new Set(fileIds)].filter(id => !get().sharedInByFile[id] && !asking.has(keyOf(id)))
      for (const id of unknown) asking.add(keyOf(id))
      try {
        for (let at = 0; at < unknown.length && isSameAccount(); at += ASKED_AT_ONCE) {
          const { client } = chat.getState()
          const answers = await Promise.all(unknown.slice(at, at + ASKED_AT_ONCE).map(async id =>
            [id, await getSharedIn(client, id).catch(() => null)] as const))
          const known = answers.filter(([, sharedIn]) => sharedIn) as [string, DriveSharedIn[]][]
          if (isSameAccount() && known.length > 0) {
            set(({ sharedInByFile }) => ({ sharedInByFile: { ...sharedInByFile, ...Object.fromEntries(known) } }))
          }
        }
      } finally {
        for (const id of unknown) asking.delete(keyOf(id))
      }
    },

    forgetSharedIn(fileIds) {
      const { sharedInByFile, sharedInFor } = get()
      const kept = Object.entries(sharedInByFile).filter(([id]) => !fileIds.includes(id))
      if (kept.length < Object.keys(sharedInByFile).length) set({ sharedInByFile: Object.fromEntries(kept) })
      if (sharedInFor && fileIds.includes(sharedInFor)) void actions.loadSharedIn(sharedInFor)
    },
  }
  return actions
}
