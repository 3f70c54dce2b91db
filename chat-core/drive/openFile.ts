/*
 * Opens one document in the drive store and carries out what is done to it: new versions, a new
 * name, trash and restore. Each of these changes runs through `change`, which sends it with a
 * record's `revision` and shows the record that comes back. Since the person may close the
 * document or switch account during any wait, answers are checked with `sameFile` or `sameAccount`
 * before they touch the store. The open document and its row in the list are updated together.
 */
import { accountId } from '../../common/account.ts'
import { getDriveFile, listVersions, restoreFile, trashFile, updateDriveFile, uploadVersion } from '../api/drive.ts'
import type { ApiClient } from '../api/client.ts'
import { driveErrorText, isDeniedError, isGoneError } from '../api/driveErrors.ts'
import type { DriveFile } from '../api/driveRecords.ts'
import { isSignedIn, sameAccount } from '../chat/accountChange.ts'
import { tellUnsent } from '../notices/failures.ts'
import { newUuid } from '../uuid.ts'
import { lastChange, signatureOf, withProgress } from './batchUpload.ts'
import { changeRecord } from './changeRecord.ts'
import { runChange } from './changes.ts'
import { closedFile, replaceFile, withoutFile, type DriveWorld, type OpenFileActions } from './state.ts'

/** The document that is open, with its versions. */
export function createOpenFile({ chat, drive, notices }: DriveWorld): OpenFileActions {
  const { getState: get, setState: set } = drive

  /** Answers a test for after a wait: is the same document of the same account still open? */
  function sameFile(): () => boolean {
    // Account and id are captured when `sameFile` is called, so it has to be called before the
    // wait, and after `activeId` is set. Closing and reopening the same document still counts as
    // the same.
    const isSameAccount = sameAccount(chat.getState)
    const { activeId } = get()
    return () => isSameAccount() && get().activeId === activeId
  }

  const show = (file: DriveFile) => set(({ files }) => ({ active: file, files: replaceFile(files, file) }))

  /** It is out of reach. The screen stays and says why. */
  const forget = (fileId: string) =>
    set(({ actionError, files }) =>
      ({ ...closedFile, activeId: fileId, actionError, files: withoutFile(files, fileId) }))

  /** The new record shows if the document is still open when it comes. */
  async function change(
    failed: string,
    send: (client: ApiClient, file: DriveFile) => Promise<DriveFile>,
    isDone: (file: DriveFile) => boolean,
    apply: (file: DriveFile) => void = show,
  ): Promise<boolean> {
    const { active } = get()
    if (!active) return false
    const isOpen = sameFile()
    return runChange({ chat, drive }, {
      failed,
      // `send` gets the record to work from as an argument. Callers must take `revision` from that
      // one and not from `active`, since the server refuses an older revision.
      send: client => changeRecord(active, {
        send: newest => send(client, newest),
        read: () => getDriveFile(client, active.file_id),
        isDone,
      }),
      apply(file) {
        // When the person has moved on, the change on the server stands, but its record must not
        // replace the document that is open now.
        if (isOpen()) apply(file)
      },
      onFailure(error) {
        if (isOpen() && isGoneError(error)) forget(active.file_id)
      },
    })
  }

  /** The file whose bytes left last. A corrected one may have the same name and size. */
  let lastSent = ''

  const actions: OpenFileActions = {
    async openFile(fileId) {
      // The id is set before `sameFile` is called; otherwise the test would hold the previous
      // document's id and drop this answer.
      set({ ...closedFile, activeId: fileId, loadingFile: true })
      const isOpen = sameFile()
      try {
        const file = await getDriveFile(chat.getState().client, fileId)
        // Nothing is reset here: the flags now belong to whatever was opened or closed since.
        if (!isOpen()) return
        show(file)
        set({ loadingFile: false })
      } catch (error) {
        if (!isOpen()) return
        // `forget` comes first because it spreads `closedFile` over the state; the flag and the
        // error text are then set on top of that.
        if (isDeniedError(error)) forget(fileId)
        set({ loadingFile: false, fileError: driveErrorText(error, 'Kunne ikke åpne dokumentet.') })
      }
    },
    closeFile: () => set(closedFile),

    async loadVersions() {
      const { active, loadingVersions } = get()
      if (!active || loadingVersions) return
      const isOpen = sameFile()
      set({ loadingVersions: true, versionsError: null })
      try {
        const versions = await listVersions(chat.getState().client, active.file_id)
        if (isOpen()) set({ loadingVersions: false, versions })
      } catch (error) {
        if (!isOpen()) return
        const versionsError = driveErrorText(error, 'Kunne ikke hente versjonene.')
        // Versions read earlier stay after a passing failure, but go when access is denied.
        set({ loadingVersions: false, versionsError, ...(isDeniedError(error) && { versions: [] }) })
      }
    },

    async addVersion(picked) {
      if (get().busy || get().upload) return false
      notices.getState().dismiss(lastChange.place)
      const isSameAccount = sameAccount(chat.getState)
      // Noted before the wait, so that a failure is told only if the account that began the upload
      // is the one signed in at the end.
      const { session } = chat.getState()
      // A version id other than this one is part of the proof that the upload arrived. Name and
      // size alone would also match the version that was there before.
      const before = get().active?.current_version_id
      // Progress depends on the account and not on the open document, so the upload stays visible
      // when the person looks at another one.
      const onProgress = (sent: number, total: number) => isSameAccount() && set(withProgress(sent, total))
      const made = await change(
        'Kunne ikke laste opp den nye versjonen.',
        (client, { file_id: fileId, revision }) => {
          // Set inside `send`, so a repeated attempt starts again from 0 bytes.
          set({ upload: { name: picked.name, sent: 0, total: picked.size ?? 0, done: 0, count: 1 } })
          // Recorded just before the bytes leave. The check below therefore can't take a version
          // for this file's unless this file was the last one sent.
          lastSent = signatureOf(picked)
          return uploadVersion(client, fileId, picked, { revision, onProgress })
        },
        file => lastSent === signatureOf(picked)
          && file.current_version_id !== before && file.filename === picked.name && file.byte_size === picked.size,
        file => {
          show(file)
          // `loadVersions` turns back while `loadingVersions` is true, so the flag is lowered
          // first; otherwise the list could stay empty.
          set({ versions: [], loadingVersions: false })
          void actions.loadVersions()
        },
      )
      // Runs after success and failure alike, also when the document was closed meanwhile, since
      // `addVersion` refuses to start while `upload` is set.
      if (isSameAccount()) set({ upload: null })
      if (!made && session && isSignedIn(chat, accountId(session))) tellUnsent(notices, lastChange, { id: newUuid(), name: picked.name })
      return made
    },

    async rename(given) {
      const title = given.trim()
      // An empty or unchanged title sends nothing: " Plan " for a document called "Plan" answers
      // false.
      if (!title || title === get().active?.title) return false
      return change(
        'Kunne ikke endre navnet.',
        (client, { file_id: fileId, revision }) => updateDriveFile(client, fileId, { revision, title }),
        file => file.title === title,
      )
    },

    setTrashedState: trashed =>
      change(
        trashed ? 'Kunne ikke legge dokumentet i papirkurven.' : 'Kunne ikke gjenopprette dokumentet.',
        (client, { file_id: fileId, revision }) => (trashed ? trashFile : restoreFile)(client, fileId, revision),
        file => (file.status === 'trashed') === trashed,
        file => {
          // The document stays open with its new status; just its row may go.
          show(file)
          // It has left the list that lies behind the document.
          const isListed = get().trashed === (file.status === 'trashed')
          if (!isListed) set(({ files }) => ({ files: withoutFile(files, file.file_id) }))
        },
      ),
  }
  return actions
}
