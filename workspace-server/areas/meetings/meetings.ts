/*
 * Joins the tables, sample data and routes of meetings into one area for the workspace.
 */
import type { Area } from '../../core/core.ts'
import { calendarRoutes } from './calendars.ts'
import { callRoutes } from './calls.ts'
import { guestRoutes } from './guests.ts'
import { inviteRoutes } from './invites.ts'
import { createLobby } from './lobby.ts'
import { roomRoutes } from './rooms.ts'
import { writeMeetingSample } from './sample.ts'
import { MEETING_TABLES } from './tables.ts'
import { transcriptRoutes } from './transcript.ts'

/** Meetings, and the calls that bring people into them. */
export const meetingsArea: Area = {
  tables: MEETING_TABLES,
  sample: writeMeetingSample,
  edition: 3,
  routes(app, core) {
    // Both takers need this same lobby: guests enter it through `guestRoutes`, and a second one
    // made for `roomRoutes` would not hold them.
    const lobby = createLobby()
    callRoutes(app, core)
    roomRoutes(app, core, lobby)
    guestRoutes(app, core, lobby)
    inviteRoutes(app, core)
    transcriptRoutes(app, core)
    calendarRoutes(app, core)
  },
}
