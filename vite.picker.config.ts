import { defineConfig } from 'vite'

/** The page on which somebody chooses a screen or a window to share. */
export default defineConfig({
  root: 'desktop/picker',
  base: './',
  publicDir: false,
  build: {
    outDir: '../../build/picker',
    emptyOutDir: false,
    target: 'chrome130',
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      output: { entryFileNames: '[name].js', assetFileNames: '[name][extname]' },
    },
  },
})
