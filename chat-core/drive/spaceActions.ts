/*
 * Keeps the list of rooms in the drive store and moves the selection when the list no longer holds
 * the selected room. Loading, creating and picking a room all end in one inner `select`, which
 * empties the folder list and asks for the new room's files. Requests for the list go through a
 * shared `loads`, so that creating a room can outdate them.
 */
import { listAllSpaces, postSpace } from '../api/drive.ts'
import { clearSessionExpiredErrors, driveErrorText, isDeniedError } from '../api/driveErrors.ts'
import { ZeltoHttpError } from '../api/client.ts'
import type { DriveSpace } from '../api/driveRecords.ts'
import { createSendOnce, newIn } from '../sendOnce.ts'
import { keepSame } from '../values.ts'
import { createLoads, sameAccount } from '../chat/accountChange.ts'
import { runChange } from './changes.ts'
import type { Listing } from './listActions.ts'
import { closedFile, emptyList, type DriveWorld, type SpaceActions } from './state.ts'

/** The rooms, and which of them is selected. There is always one, as long as there are any. */
export function createSpaceActions({ chat, drive }: DriveWorld, listing: Listing): SpaceActions {
  const { getState: get, setState: set } = drive
  const loads = createLoads(() => sameAccount(chat.getState))
  const makeOnce = createSendOnce<Parameters<SpaceActions['createSpace']>[0], readonly string[], DriveSpace>()

  function select(spaceId: string | null): void {
    listing.drop()
    // A link may have opened a document before the rooms were known.
    const hadRoom = get().spaceId !== null
    // Spreading `false` adds nothing, so a document opened before any room was selected stays
    // open; a real switch closes it.
    set({ ...emptyList, ...(hadRoom && closedFile), spaceId })
    if (spaceId) void get().refresh()
  }

  const actions: SpaceActions = {
    async probe() {
      // Only a list that came, or a 404, settles `supported`. After other failures it stays null
      // and the next probe asks again.
      if (get().supported === null) await actions.refreshSpaces()
    },

    async refreshSpaces() {
      if (get().loadingSpaces) return
      set({ loadingSpaces: true, spacesError: null })
      try {
        const spaces = await loads.newest(() => listAllSpaces(chat.getState().client))
        if (!spaces) return
        set(state => ({
          ...clearSessionExpiredErrors(state),
          spaces: keepSame(state.spaces as DriveSpace[], spaces),
          spacesLoaded: true,
          loadingSpaces: false,
          supported: true,
          refused: false,
        }))
        // A selected room that is still listed keeps its folder and open document.
        if (!spaces.some(space => space.space_id === get().spaceId)) select(usualSpace(spaces))
      } catch (error) {
        // 0 stands for a failure without an HTTP status; it ends as a text in `spacesError`.
        const status = error instanceof ZeltoHttpError ? error.status : 0
        if (isDeniedError(error)) {
          set({ spaces: [] })
          select(null)
        }
        set({
          loadingSpaces: false,
          spacesLoaded: true,
          refused: status === 403,
          ...(status === 404
            ? { supported: false }
            : { spacesError: driveErrorText(error, 'Kunne ikke hente rommene i Filer.') }),
        })
      }
    },

    selectSpace(spaceId) {
      // Picking the selected room again must not throw away its path, search and open document.
      if (spaceId !== get().spaceId) select(spaceId)
    },

    async createSpace(body) {
      let made: DriveSpace | null = null
      const listed = get().spaces
      await runChange({ chat, drive }, {
        failed: 'Kunne ikke opprette rommet.',
        send: client => makeOnce({
          work: body,
          // The ids from before the request, fetched if no rooms are listed yet. `find` needs them
          // to tell the new room from an older one.
          note: async () => (listed.length > 0 ? listed : await listAllSpaces(client)).map(idOf),
          send: () => postSpace(client, body),
          // With s1 known before and s1 and s2 listed now, only s2 can be the one made, and only
          // if name and kind match.
          async find({ before }) {
            const made = newIn(await listAllSpaces(client), before, idOf)
            return made.find(({ name, kind }) => name === body.name && kind === body.kind)
          },
        }),
        apply(space) {
          made = space
          // A list asked for before the room existed may lack it, and must not replace the one set
          // next.
          loads.outdate()
          // Filtered first, so a room already listed doesn't stand there twice. It is listed
          // before it is selected, so the selection points at a known room.
          set(({ spaces }) => ({ spaces: [space, ...spaces.filter(one => one.space_id !== space.space_id)] }))
          actions.selectSpace(space.space_id)
        },
      })
      return made
    },
  }
  return actions
}

const idOf = ({ space_id: id }: DriveSpace) => id

/**
 * The first personal room, wherever it stands, else the first of the list; null without rooms.
 */
const usualSpace = (spaces: readonly DriveSpace[]) =>
  (spaces.find(({ kind }) => kind === 'personal') ?? spaces[0])?.space_id ?? null
