import { SignalRequest, SignalResponse } from '@livekit/protocol'
import type { WebSocket } from 'ws'
import { report } from './report.ts'

type Case<Message extends { case?: string }> = Exclude<Message, { case: undefined }>
export type Answer = Case<SignalResponse['message']>
export type Request = Case<SignalRequest['message']>

/** How the server speaks to one client. */
export type Send = (answer: Answer) => void

/** Clients ask for a sign of life every so often, and count us as gone after as long as we count them. */
export const PING_SECONDS = 10
export const SILENCE_SECONDS = 30

type Listener = { on(request: Request): Promise<void>; gone(): void }

/** The socket on which client and server agree on everything but media. Answers how to send and how to end it. */
export function openSignalling(socket: WebSocket, { on, gone }: Listener): { send: Send; close(): void } {
  const giveUp = () => socket.terminate()
  let silence = setTimeout(giveUp, SILENCE_SECONDS * 1000)
  const read = async (data: Buffer) => {
    const { message } = SignalRequest.fromBinary(new Uint8Array(data))
    if (message.case !== undefined) await on(message)
  }
  socket.on('message', (data: Buffer) => {
    clearTimeout(silence)
    silence = setTimeout(giveUp, SILENCE_SECONDS * 1000)
    read(data).catch(report)
  })
  socket.on('error', report)
  socket.on('close', () => {
    clearTimeout(silence)
    gone()
  })
  return {
    send(message) {
      if (socket.readyState === socket.OPEN) socket.send(new SignalResponse({ message }).toBinary())
    },
    close: () => socket.close(),
  }
}
