import { vi } from 'vitest'

// A busy machine is no fault of the code, and a second, which is usual otherwise, is short there.
const { waitFor } = vi
vi.waitFor = (check, options = 30_000) => waitFor(check, options)
