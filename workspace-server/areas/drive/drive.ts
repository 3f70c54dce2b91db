/*
 * Gathers the drive's tables, sample writer and routes into one value of the core's Area type.
 * Routes are registered when the core calls routes with its app, and each route module gets that
 * same app and core, so a new module answers nothing until it is called here.
 */
import type { Area } from '../../core/core.ts'
import { cardRoutes } from './cards.ts'
import { commentRoutes } from './comments.ts'
import { fileRoutes } from './files.ts'
import { folderRoutes } from './folders.ts'
import { grantRoutes } from './grants.ts'
import { linkRoutes } from './links.ts'
import { listingRoutes } from './listing.ts'
import { writeDriveSample } from './sample.ts'
import { spaceRoutes } from './spaces.ts'
import { DRIVE_TABLES } from './tables.ts'
import { thumbnailRoutes } from './thumbnails.ts'
import { uploadRoutes } from './uploads.ts'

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
    uploadRoutes(app, core)
    thumbnailRoutes(app, core)
    commentRoutes(app, core)
    cardRoutes(app, core)
    linkRoutes(app, core)
  },
}
