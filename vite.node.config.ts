import { defineConfig } from 'vite'

/** Everything that runs on Node: each entry becomes one file in `build/`. Packages stay in `node_modules`. */
export default defineConfig({
  publicDir: false,
  build: {
    ssr: true,
    outDir: 'build',
    emptyOutDir: false,
    target: 'node20',
    sourcemap: true,
    minify: false,
    rolldownOptions: {
      external: ['electron'],
      input: {
        electron: 'desktop/electron.ts',
        agentTools: 'desktop/agentTools.ts',
        chromium: 'runtime/main.ts',
        toolThread: 'artifacts/toolThread.ts',
        workspace: 'workspace-server/main.ts',
      },
      output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' },
    },
  },
})
