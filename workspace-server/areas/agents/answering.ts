/*
 * Answers owners who write in their agent's own thread. Each message event is looked up in the
 * database, and a match is streamed from the assistant, gathered and posted as one message.
 */
import type { Core } from '../../core/core.ts'
import type { Agent } from './checking.ts'
import { writeAsNuvra } from './writing.ts'

/** What the owner writes in the thread of an agent gets an answer there. */
export function answerOwners(core: Core): void {
  const { db, events } = core
  events.listen(signal => {
    if (signal.kind !== 'event' || signal.event.event !== 'message') return
    const { conversation_id: id, message_seq: seq } = signal.event
    // The sender must be the owner. The answer is a message event too, and without this it would
    // set off another answer.
    const asked = db.get<Agent & { body: string }>(
      `SELECT a.*, m.body FROM agents a JOIN messages m ON m.conversation_id = a.conversation_id AND m.sender = a.owner
       WHERE a.conversation_id = ? AND a.own_thread = 1 AND m.seq = ? AND m.body <> ''`,
      id, seq,
    )
    if (asked) answer(asked).catch((error: unknown) => console.error(error))
  })

  async function answer({ body: prompt, company, conversation_id: id, instruction, owner: me }: Agent & { body: string }) {
    let isClosed = false
    const stop = events.listen(signal => {
      isClosed ||= signal.kind === 'closing'
    })
    try {
      let text = ''
      const history = [{ role: 'user', text: instruction }]
      for await (const event of core.assistant({ prompt, me, company, conversation: id, history })) {
        if (event.event === 'token') text += String(event.text)
      }
      // The workspace may have begun to close while the answer streamed in, and then nothing more
      // may be written.
      if (isClosed || !text.trim()) return
      writeAsNuvra(core, id, text)
    } finally {
      stop()
    }
  }
}
