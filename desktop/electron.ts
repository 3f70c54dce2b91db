/** The program on Electron: the app, or the tools for an agent that started it. */
import { app } from 'electron'
import { runToolAdapter, startsToolAdapter, takePassingProfile } from './toolAdapter.ts'

if (startsToolAdapter(process.argv)) {
  takePassingProfile(app)
  app.disableHardwareAcceleration()
  app.dock?.hide()
  void runToolAdapter(code => app.exit(code))
} else {
  // Electron isn't ready before this module has ended, and much has to be said before that.
  const { startOnElectron } = await import('./electronApp.ts')
  startOnElectron(import.meta.dirname)
}
