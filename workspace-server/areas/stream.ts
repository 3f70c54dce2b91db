import { ndjson } from '../core/answers.ts'
import type { Area } from '../core/core.ts'
import type { ConversationEvent, Signal } from '../core/events.ts'
import { ConnectionCut } from '../core/faults.ts'
import { optionalText, whole } from '../core/request.ts'

/**
 * The live stream of one client. It carries the whole content of the conversation that the client has open,
 * and of every other one only the news that something changed.
 */
export const streamArea: Area = {
  routes(app, core) {
    const { conversations, events, messages, people, typing } = core

    app.get('/api/team-chat/events', c => {
      const { me } = c.var
      const company = c.req.query('company') ?? ''
      const id = optionalText(c.req.query('conversation_id'))
      const open = id ? conversations.seat(me, company, id).conversation.id : null
      const since = whole(c.req.query('since'))

      return ndjson((write, close) => {
        /** As this reader gets it, with the rights of this moment. */
        const content = (event: ConversationEvent): object => {
          const about = { id: event.id, conversation_id: event.conversation_id, company }
          switch (event.event) {
            case 'changed':
              return { event: 'changed', scope: 'conversation', ...about, cursor: event.id }
            case 'read':
              return { ...about, ...event }
            case 'reaction':
              return { ...about, ...event, reactions: messages.reactions(event.conversation_id, event.message_seq) }
            default:
              return {
                ...about,
                ...event,
                message: messages.one(conversations.seat(me, company, event.conversation_id), event.message_seq),
              }
          }
        }
        const changedRow = (conversationId?: string) => ({
          event: 'changed',
          scope: 'user',
          conversation_id: conversationId,
          company: conversationId && conversations.find(conversationId)?.company,
        })

        const onEvent = (event: ConversationEvent) => {
          if (!conversations.memberEmails(event.conversation_id).includes(me)) return
          // Moved to another company: the client must open it there.
          if (event.conversation_id === open && conversations.find(open)?.company !== company) return close()
          if (event.conversation_id === open) write(content(event))
          if (changesRow(event, me, event.conversation_id === open)) write(changedRow(event.conversation_id))
        }
        const onSignal = (signal: Signal) => {
          switch (signal.kind) {
            case 'event':
              return onEvent(signal.event)
            case 'typing':
              if (signal.conversationId !== open) return
              return write({ event: 'typing', conversation_id: open, company, who: typing.who(open, me) })
            case 'person':
              if (signal.email === me) write(changedRow(signal.conversationId))
              return
            case 'signed-out':
              if (signal.email === me) close()
              return
            case 'closing':
              close()
          }
        }

        if (open === null) write({ event: 'hello' })
        else if (since === undefined || since > events.newest()) {
          // The client fetched the thread before it came here; what was written in between it must fetch again.
          write(
            { event: 'hello', cursor: events.newest() },
            { event: 'changed', scope: 'conversation', conversation_id: open, company },
          )
        } else {
          // The old cursor first: a connection that breaks during the replay then starts at the same place again.
          write({ event: 'hello', cursor: since }, ...events.after(open, since).map(content))
        }
        const stops = [
          events.listen(onSignal),
          people.arrive(me),
          core.faults.watch(c.req.raw, () => close(new ConnectionCut())),
        ]
        return () => stops.forEach(stop => stop())
      })
    })
  },
}

/** Whether somebody's list shows the conversation differently after this. */
function changesRow(event: ConversationEvent, me: string, open: boolean): boolean {
  switch (event.event) {
    case 'changed':
      return true
    case 'message':
    case 'edit':
    case 'delete':
      return !open
    case 'read':
      return !open && event.member_email === me
    case 'reaction':
      return false
  }
}
