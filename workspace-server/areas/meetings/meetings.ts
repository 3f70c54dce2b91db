import type { Area } from '../../core/core.ts'
import { callRoutes } from './calls.ts'
import { roomRoutes } from './rooms.ts'
import { writeMeetingSample } from './sample.ts'
import { MEETING_TABLES } from './tables.ts'

/** Meetings, and the calls that bring people into them. */
export const meetingsArea: Area = {
  tables: MEETING_TABLES,
  sample: writeMeetingSample,
  routes(app, core) {
    callRoutes(app, core)
    roomRoutes(app, core)
  },
}
