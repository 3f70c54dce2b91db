import { defineConfig } from 'vite'

/** The bridge scripts of the pages: one CommonJS file each, since a sandboxed script can load no other. */
export default defineConfig({
  publicDir: false,
  build: {
    lib: {
      entry: { preload: 'desktop/preload.ts', 'picker/preload': 'desktop/picker/preload.ts' },
      formats: ['cjs'],
      fileName: (_format, name) => `${name}.cjs`,
    },
    outDir: 'build',
    emptyOutDir: false,
    target: 'chrome130',
    minify: false,
    rolldownOptions: { external: ['electron'] },
  },
})
