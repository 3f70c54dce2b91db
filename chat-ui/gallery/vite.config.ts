/*
 * Adds a route to the development server that renders an example artifact on request. The name
 * after the prefix selects the example, and the modules that build the page are loaded through
 * Vite itself.
 */
import { defineConfig } from 'vite'

const engine = `${import.meta.dirname}/../../chat-core/artifacts`

/** Serves the example artifacts as the app will: each a page of its own that belongs to no origin. */
export default defineConfig({
  plugins: [{
    name: 'artifact-pages',
    configureServer(server) {
      // Loads through Vite, which compiles the TypeScript. Because this happens per request, an
      // edited module is picked up without restarting the server.
      const load = (file: string) => server.ssrLoadModule(`${engine}/${file}`)
      server.middlewares.use('/artifact-pages/', async (request, response) => {
        const { exampleArtifacts } = await load('testing/examples.ts')
        const { injectLiveDataScript } = await load('page/liveData.ts')
        const { renderArtifactPage } = await load('page/page.ts')
        const now = new Date()
        // The middleware is mounted on a prefix, which is stripped from `request.url`:
        // '/artifact-pages/x' arrives as '/x', and the slice leaves 'x'. An unknown name gives
        // undefined, and the answer is then an empty page.
        const document = exampleArtifacts(now)[request.url!.slice(1)]
        response.setHeader('Content-Type', 'text/html')
        // Because `allow-same-origin` is left out, the browser gives the page an opaque origin,
        // apart from that of the server.
        response.setHeader('Content-Security-Policy', 'sandbox allow-scripts allow-popups allow-forms allow-modals')
        response.end(document && injectLiveDataScript(renderArtifactPage(document, now), document.data ?? []))
      })
    },
  }],
})
