/** The tools for an agent on Windows, where Electron runs as Node to hear it. */
import { runToolAdapter } from './toolAdapter.ts'

void runToolAdapter(code => process.exit(code))
