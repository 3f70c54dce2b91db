import react from '@vitejs/plugin-react'
import { defineConfig } from 'vitest/config'

const areas = ['common', 'desktop', 'renderer', 'chat-core', 'chat-ui', 'artifacts', 'workspace-server']
// The platform for Linux needs its programs.
if (process.platform === 'linux') areas.push('runtime')

// In these a shell script stands in for a program of the Mac.
const toolsOfTheMac = ['desktop/capture/screenshots.test.ts', 'desktop/drive/driveFinder.test.ts']

export default defineConfig({
  test: {
    projects: [
      {
        plugins: [react()],
        test: {
          name: 'unit',
          setupFiles: 'vitest.setup.ts',
          // A busy machine is no fault of the code.
          testTimeout: 60_000,
          expect: { poll: { timeout: 30_000 } },
          hookTimeout: 60_000,
          include: [`{${areas.join()}}/**/*.test.{ts,tsx}`],
          exclude: process.platform === 'win32' ? toolsOfTheMac : [],
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['e2e/**/*.test.ts'],
          setupFiles: 'e2e/setup.ts',
          testTimeout: 240_000,
          // As long as everything else in these tests waits for the page.
          expect: { poll: { timeout: 60_000 } },
          // Where nobody is there to look, a hiccup of the engine gets a second chance; its picture and log stay.
          retry: process.env.CI ? 1 : 0,
          hookTimeout: 60_000,
        },
      },
    ],
  },
})
