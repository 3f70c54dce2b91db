import type { Server } from 'node:https'
import type { Media } from '../core/media.ts'
import type { MediaRooms } from './rooms.ts'

/**
 * Carries sound, picture and data for the rooms of `core.media`, to clients that connect to the workspace's own port.
 * The packages behind it are loaded with the first meeting.
 */
export function serveMedia(server: Server, media: Media) {
  let rooms: Promise<MediaRooms> | undefined

  server.on('upgrade', (request, socket, head: Buffer) => {
    // A client that breaks off is gone, which is heard elsewhere; here it only mustn't end the workspace.
    socket.on('error', () => socket.destroy())
    const address = request.url ?? ''
    // "//" is a path that no address can be made of.
    const { pathname, searchParams } = new URL(URL.canParse(address, media.url) ? address : '/', media.url)
    const seat = pathname === '/rtc' ? media.seatOf(searchParams.get('access_token') ?? '') : undefined
    if (!seat) return void socket.end('HTTP/1.1 401 Unauthorized\r\n\r\n')
    if (media.isCut(seat.identity)) return void socket.destroy()
    rooms ??= import('./rooms.ts').then(({ createMediaRooms }) => createMediaRooms(media))
    rooms.then(
      ({ connect }) => connect(seat, request, socket, head),
      (error: unknown) => {
        console.error('The media room could not start:', error)
        socket.end('HTTP/1.1 500 Internal Server Error\r\n\r\n')
      },
    )
  })
}
