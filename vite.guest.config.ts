import { defineConfig } from 'vite'

/** The page on which guests join a meeting. The local workspace hands it out to browsers. */
export default defineConfig({
  root: 'workspace-server/guestPage',
  base: '/mote-side/',
  publicDir: false,
  build: {
    outDir: '../../build/guestPage',
    emptyOutDir: false,
    target: 'chrome130',
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
    rolldownOptions: {
      output: { entryFileNames: '[name].js', chunkFileNames: '[name].js', assetFileNames: '[name][extname]' },
    },
  },
})
