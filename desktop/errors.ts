import type { Log } from './diagnostics/diagnostics.ts'
import type { Platform } from './platform.ts'

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** Keeps the app running after an error that nothing caught. Packaged builds tell the person once a run. */
export function handleUncaughtErrors({ app, dialog }: Pick<Platform, 'app' | 'dialog'>, log: Log): void {
  // Whoever read our output may be gone. Told as an error, that would be printed, and fail again, without end.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
  let told = !app.isPackaged
  process.on('uncaughtException', error => {
    log('error', `main: uncaught ${stackOf(error)}`)
    if (told) return
    told = true
    const text = 'Noe gikk galt i appen. Detaljene ligger i loggen (Hjelp → Vis loggmappe).'
    try {
      dialog.showErrorBox('Zelto Chat', `${text}\n\n${messageOf(error)}`)
    } catch {
      // The log has it.
    }
  })
  process.on('unhandledRejection', reason => void log('error', `main: unhandled rejection ${stackOf(reason)}`))
}

function stackOf(error: unknown): string {
  return (error instanceof Error && error.stack) || String(error)
}
