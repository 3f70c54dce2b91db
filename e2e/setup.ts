import { ensureDisplay } from '../runtime/machine/display.ts'

/** One display for all tests; each has a workspace and profiles of its own. */
export default ensureDisplay
