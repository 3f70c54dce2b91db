/*
 * Turns the state of an empty list into one Norwegian sentence. An open view across rooms answers
 * first, and only a null view falls through to the checks for the room's own list.
 */
import { SHORTEST_DRIVE_QUERY, type DriveView } from '../../../chat-core/drive/views.ts'

/** Why a list has no rows. */
export function emptyListText({ view, viewQuery, trashed, roomQuery, isFiltered }: {
  view: DriveView | null
  viewQuery: string
  trashed: boolean
  roomQuery: string
  isFiltered: boolean
}): string {
  const wanted = viewQuery.trim()
  switch (view) {
    case 'recent':
      return 'Ingenting er endret de siste 30 dagene.'
    case 'favorites':
      return 'Ingen favoritter ennå. Stjernen på en rad legger den her.'
    case 'shared':
      return 'Ingen har delt noe med deg ennå.'
    case 'search':
      // The trimmed text is measured, so " a " counts as one character.
      return wanted.length < SHORTEST_DRIVE_QUERY
        ? 'Skriv minst to tegn for å søke i alle rom.'
        : `Ingen treff på «${wanted}» i noen rom.`
  }
  // Nobody shall take a folder for empty, or their documents for gone.
  if (isFiltered) return 'Ingen filer eller mapper passer søket.'
  // Tested after the filter: a narrowed trash may still hold documents that the filter hides.
  if (trashed) return 'Papirkurven er tom.'
  if (roomQuery.trim()) return 'Ingen filer eller mapper passer søket.'
  return 'Mappen er tom. Slipp filer her, eller trykk «Last opp».'
}
