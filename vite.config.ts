import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

/** The pages of the app. The desktop process serves them from `build/dist`. */
export default defineConfig({
  root: 'renderer',
  base: './',
  publicDir: '../resources/public',
  plugins: [react()],
  build: {
    outDir: '../build/dist',
    emptyOutDir: true,
    target: 'chrome130',
    // The page's policy allows no inline script, and data: addresses only for pictures and sound.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    sourcemap: true,
    chunkSizeWarningLimit: 2000,
    rolldownOptions: { input: ['index.html', 'call.html'].map(page => join(import.meta.dirname, 'renderer', page)) },
  },
  css: { modules: { localsConvention: 'camelCaseOnly' } },
})
