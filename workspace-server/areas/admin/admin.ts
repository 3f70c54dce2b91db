/*
 * Joins the activity log and the page rules into one area, with their tables, their example data
 * and one check that guards the routes of both.
 */
import type { MiddlewareHandler } from 'hono'
import { Refusal } from '../../core/answers.ts'
import type { Area } from '../../core/core.ts'
import { ACTIVITY_TABLES, activityRoutes } from './activity.ts'
import { ACCESS_TABLES, accessRoutes } from './pageAccess.ts'
import { writeAdminSample } from './sample.ts'

/** What the administrators of the platform see of everybody, and who may open which page. */
export const adminArea: Area = {
  tables: ACTIVITY_TABLES + ACCESS_TABLES,
  sample: writeAdminSample,
  routes(app, core) {
    const requireAdministrator: MiddlewareHandler<{ Variables: { me: string } }> = async (c, next) => {
      if (!core.people.isAdministrator(c.var.me)) throw new Refusal(403, 'Kun for super admin.')
      await next()
    }
    // Must come before the routes, since Hono runs handlers in the order in which they were added.
    // A route under another first word needs that word here.
    for (const path of ['activity-dashboard', 'admin', 'access']) app.use(`/api/${path}/*`, requireAdministrator)
    activityRoutes(app, core)
    accessRoutes(app, core)
  },
}
