/** The other end of the transfer measurement, in a process of its own: sends a file, or counts what it is sent. */
import { createServer } from 'node:https'
import { once } from 'node:events'

const CHUNK = Buffer.alloc(64 * 1024)

process.once('message', ({ cert, key, size }) => {
  const server = createServer({ cert, key }, async (request, response) => {
    if (request.method === 'POST') {
      let bytes = 0
      for await (const chunk of request) bytes += chunk.length
      response.end(String(bytes))
      return
    }
    response.setHeader('content-length', size)
    for (let sent = 0; sent < size; sent += CHUNK.length) if (!response.write(CHUNK)) await once(response, 'drain')
    response.end()
  })
  server.listen(0, '127.0.0.1', () => process.send(server.address().port))
})
