import { ensureDisplay } from '../runtime/machine/display.ts'

/** A display for each test file: on a shared one, another test's window that opens or closes breaks a drag. */
await ensureDisplay()
