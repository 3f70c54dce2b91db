import { defineConfig } from 'vite'

/** The bridge script of the pages: one CommonJS file, since a sandboxed script can load no other. */
export default defineConfig({
  publicDir: false,
  build: {
    lib: { entry: 'desktop/preload.ts', formats: ['cjs'], fileName: () => 'preload.cjs' },
    outDir: 'build',
    emptyOutDir: false,
    target: 'chrome130',
    minify: false,
    rolldownOptions: { external: ['electron'] },
  },
})
