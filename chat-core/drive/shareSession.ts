/*
 * Runs the steps of a sharing dialog for one document: who has access, granting and removing,
 * sending it to a conversation, and public links. `readFile` fetches the file anew and `change`
 * also demands the right to share, before the actual call goes out. Both build on `guarded`, which
 * tests the account and the dialog before and after a call. The session keeps no file or list
 * between steps, just the client and the account it began with.
 */
import {
  addFileGrant, deletePublicLink, getDriveFile, getPublicLinks, getPublicLinkUrl, listFileGrants, listSpaceGrants,
  patchPublicLink, postPublicLink, removeFileGrant, type GrantMode,
} from '../api/drive.ts'
import type { ApiClient } from '../api/client.ts'
import type { DriveFile, DriveGrant, DrivePublicLink, DriveSpace, GrantBody } from '../api/driveRecords.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import type { ConversationRef } from '../api/types.ts'
import { sameAccount } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { resolveShareTarget, shareDocument, type SharedDocument, type ShareTarget } from './sharing.ts'
import { hasPermission } from './spaces.ts'

/**
 * The two lists fail separately. A null error means that its list was read, so an empty list then
 * really has no grants; with a text beside it, emptiness says nothing.
 */
export type FileAccess = {
  file: DriveFile
  direct: DriveGrant[]
  /** What the room gives. */
  inherited: DriveGrant[]
  /** Why the list is empty or can't be trusted. */
  directError: string | null
  inheritedError: string | null
}

export type LinkOptions = { days?: number; followsLatest?: boolean }

export type ShareSession = {
  access(): Promise<FileAccess>
  grant(body: GrantBody): Promise<DriveGrant>
  remove(grantId: string): Promise<void>
  send(target: ShareTarget, grantMode: GrantMode): Promise<SharedDocument & { ref: ConversationRef }>
  publicLinks(): Promise<DrivePublicLink[]>
  createPublicLink(options?: LinkOptions): Promise<{ url: string; linkId: string | null }>
  /** Null when the server doesn't show it again. */
  publicLinkUrl(linkId: string): Promise<string | null>
  updatePublicLink(linkId: string, options: LinkOptions): Promise<DrivePublicLink>
  revokePublicLink(linkId: string): Promise<boolean>
}

/**
 * An option that is left out is passed on as undefined; no default is put in here.
 */
const linkBody = ({ days, followsLatest }: LinkOptions) => ({ days, follows_latest: followsLatest })

/**
 * All that a dialog for sharing one page does. The file is read anew before each step, so that a right which was taken
 * away is noticed at once, and nothing is answered to another account or a closed dialog. Every failure of its own has a
 * text for the person.
 */
export function createShareSession(
  chat: ChatStore,
  { space, fileId, isStillCurrent = () => true }: { space: DriveSpace; fileId: string; isStillCurrent?: () => boolean },
): ShareSession {
  // Client and account test are taken at the same moment, so each call of the session goes out for
  // the account that opened the dialog.
  const { client } = chat.getState()
  const isSameAccount = sameAccount(chat.getState)

  async function guarded<Answer>(call: (client: ApiClient) => Promise<Answer>): Promise<Answer> {
    const check = () => {
      if (!isSameAccount() || !isStillCurrent()) throw new Error('Kontoen eller siden er endret. Åpne deling på nytt.')
    }
    // Stops the request from leaving at all when the account or dialog has changed.
    check()
    try {
      return await call(client)
    } finally {
      // In `finally`, so it also runs after a failure. If it throws, its error takes the place of
      // the answer or of the call's own error, and neither reaches the wrong dialog.
      check()
    }
  }

  async function readFile(): Promise<DriveFile> {
    const file = await guarded(() => getDriveFile(client, fileId))
    // A document in the trash can still be read but isn't shared, so a successful read isn't
    // enough.
    if (file.status !== 'active') throw new Error('Siden er ikke tilgjengelig.')
    return file
  }

  /** For whoever may change who has access. */
  async function change<Answer>(call: (client: ApiClient) => Promise<Answer>): Promise<Answer> {
    // The right comes from the file just read, not from what the dialog showed when it opened. The
    // call is then guarded separately, because the wait for the read gives time for a change of
    // account.
    if (!hasPermission(await readFile(), 'share')) throw new Error('Du kan åpne siden, men kan ikke endre tilgangen.')
    return guarded(call)
  }

  return {
    async access() {
      const file = await readFile()
      const list = async (mayRead: boolean, read: () => Promise<DriveGrant[]>, refused: string, failed: string) => {
        // Without the right no request is made, and the text explains the gap.
        if (!mayRead) return { grants: [], error: refused }
        // Each failure becomes a text with an empty list, so one list still shows when the other
        // can't be read. This also swallows the error that `guarded` throws for a changed account.
        return guarded(read).then(grants => ({ grants, error: null }), () => ({ grants: [], error: failed }))
      }
      const [direct, inherited] = await Promise.all([
        list(
          hasPermission(file, 'share'),
          () => listFileGrants(client, fileId),
          'Du har ikke tilgang til å se eller endre direkte tilganger.',
          'Kunne ikke hente direkte tilganger. Prøv igjen.',
        ),
        list(
          hasPermission(space, 'share'),
          () => listSpaceGrants(client.forCompany(space.company_slug ?? ''), space.space_id),
          'Du kan ikke se rommets tilgangsliste. Rommedlemmer kan fortsatt ha tilgang.',
          'Kunne ikke hente rommets tilganger. Listen er ufullstendig.',
        ),
      ])
      // No request is made here. `guarded` is used for its check, which throws the account error
      // that `list` may have turned into an ordinary text.
      return guarded(async () => ({
        file,
        direct: direct.grants,
        directError: direct.error,
        inherited: inherited.grants,
        inheritedError: inherited.error,
      }))
    },

    grant: body => change(() => addFileGrant(client, fileId, body)),
    remove: grantId => change(() => removeFileGrant(client, fileId, grantId)),

    async send(target, grantMode) {
      const share = async () => {
        // Finding the address can take a while, so the sending below has a guard of its own: a
        // dialog closed in between sends nothing.
        const address = await resolveShareTarget(client, target, 'Denne samtalen kan ikke motta artifacten.')
        const shared = await guarded(() => shareDocument(client, fileId, address, grantMode))
        // No answer from `shareDocument` counts as unconfirmed, not as unsent, so the person is
        // asked to look in the conversation before repeating it.
        if (!shared) throw new Error('Kunne ikke bekrefte sendingen. Kontroller samtalen før du prøver igjen.')
        // The company comes from the resolved address, but the conversation id comes from the
        // answer, so the ref points to where the document was posted.
        return { ...shared, ref: makeRef(parseRef(address.ref).company, shared.conversation_id) }
      }
      // This mode gives the participants access and so needs the right to share. For other modes
      // it is enough that the document can be read and is active.
      if (grantMode === 'participants') return change(share)
      await readFile()
      return guarded(share)
    },

    async publicLinks() {
      // Called for its refusal of an inactive document; the record itself isn't used. Listing
      // links doesn't ask for the right to share, unlike making, changing or revoking them.
      await readFile()
      return guarded(() => getPublicLinks(client, fileId))
    },
    async createPublicLink(options = {}) {
      const { url, link } = await change(() => postPublicLink(client, fileId, linkBody(options)))
      // Without a URL there is nothing to hand to the person, so this is a failure even though the
      // call succeeded. A missing link record is accepted and gives a null `linkId`.
      if (!url) throw new Error('Lenken ble laget, men uten URL. Prøv igjen.')
      return { url, linkId: link?.link_id ?? null }
    },
    async publicLinkUrl(linkId) {
      const { url, can_copy: canCopy } = await change(() => getPublicLinkUrl(client, fileId, linkId))
      // Both are needed: a URL that comes without permission to copy is held back as null.
      return canCopy && url ? url : null
    },
    updatePublicLink: (linkId, options) => change(() => patchPublicLink(client, fileId, linkId, linkBody(options))),
    // An answer without `revoked` gives false, so success is reported just when the server says
    // so.
    revokePublicLink: async linkId => (await change(() => deletePublicLink(client, fileId, linkId))).revoked === true,
  }
}
