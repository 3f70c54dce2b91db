import { readyLine, startCompanion } from './companions.ts'

/**
 * Makes sure that windows have a screen: an existing display, else a virtual one of this process, whose name is then
 * in `process.env.DISPLAY` for everything that is started afterwards. It ends with this process.
 */
export async function ensureDisplay(): Promise<void> {
  if (process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return
  const server = startCompanion('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  try {
    process.env.DISPLAY = `:${await readyLine(server, 'Xvfb')}`
  } catch (error) {
    throw new Error('There is no display. Start the app on a desktop, or install a virtual one: apt-get install xvfb', {
      cause: error,
    })
  }
  server.unref()
  console.log(`There is no display here, so the app's windows are on a virtual one: ${process.env.DISPLAY}`)
}
