import './nodeVersion.mjs'
import { join } from 'node:path'

/** The folder of the repository. */
export const ROOT = join(import.meta.dirname, '..', '..')

/** What this copy of the repository keeps for itself: the local workspace and the locks. */
export const LOCAL = join(ROOT, '.local')
