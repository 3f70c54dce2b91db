import type { Area } from '../../core/core.ts'
import { fileRoutes } from './files.ts'
import { folderRoutes } from './folders.ts'
import { grantRoutes } from './grants.ts'
import { listingRoutes } from './listing.ts'
import { writeDriveSample } from './sample.ts'
import { spaceRoutes } from './spaces.ts'
import { DRIVE_TABLES } from './tables.ts'

/** Documents: rooms, folders, and files with their versions. */
export const driveArea: Area = {
  tables: DRIVE_TABLES,
  sample: writeDriveSample,
  routes(app, core) {
    spaceRoutes(app, core)
    grantRoutes(app, core)
    listingRoutes(app, core)
    folderRoutes(app, core)
    fileRoutes(app, core)
  },
}
