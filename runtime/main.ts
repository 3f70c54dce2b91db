/** The program on an installed Chromium: the app, or the tools for an agent that started it. */
import { runToolAdapter, startsToolAdapter } from '../desktop/toolAdapter.ts'

if (startsToolAdapter(process.argv)) {
  void runToolAdapter(code => process.exit(code))
} else {
  const { startOnChromium } = await import('./chromiumApp.ts')
  void startOnChromium(import.meta.dirname)
}
