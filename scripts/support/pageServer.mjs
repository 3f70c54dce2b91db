/** Serves the pages from their sources and tells the parent process where. */
import { createServer } from 'vite'

const server = await createServer({ configFile: 'vite.config.ts', server: { host: '127.0.0.1', port: 0 } })
await server.listen()
process.send(`http://127.0.0.1:${server.httpServer.address().port}`)
