import type { Database } from './database.ts'

/**
 * What happens in conversations. Every event gets the next number and is kept, so that a client that lost its
 * connection can have what it missed; the streams themselves are in `areas/stream.ts`.
 */
export const EVENT_TABLES = `
CREATE TABLE IF NOT EXISTS events (
  id INTEGER PRIMARY KEY AUTOINCREMENT, conversation_id TEXT NOT NULL, event TEXT NOT NULL, data TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS events_of_conversation ON events (conversation_id, id);
`

export type EventData =
  | { event: 'message'; message_seq: number; client_token: string | null }
  | { event: 'edit' | 'delete'; message_seq: number }
  | { event: 'reaction'; message_seq: number }
  | { event: 'read'; member_email: string; last_read_seq: number }
  /** Title, members, pinned message and the like: whoever shows them fetches them again. */
  | { event: 'changed' }

export type ConversationEvent = EventData & { id: number; conversation_id: string }

export type Signal =
  | { kind: 'event'; event: ConversationEvent }
  | { kind: 'typing'; conversationId: string }
  /** Concerns one person alone: their flags, their membership. Without a conversation all their lists. */
  | { kind: 'person'; email: string; conversationId?: string }
  /** Somebody is rung, or a call has stopped ringing. */
  | { kind: 'rings' }
  | { kind: 'meeting-ended'; code: string }
  | { kind: 'signed-out'; email: string }
  /** The workspace stops: every stream ends. */
  | { kind: 'closing' }

export type Events = ReturnType<typeof createEvents>

export function createEvents(db: Database) {
  const listeners = new Set<(signal: Signal) => void>()
  const signal = (value: Signal) => {
    db.afterCommit(() => {
      for (const listener of listeners) listener(value)
    })
  }

  return {
    signal,
    publish(conversationId: string, data: EventData) {
      const row = db.get<{ id: number }>(
        'INSERT INTO events (conversation_id, event, data) VALUES (?, ?, ?) RETURNING id',
        conversationId,
        data.event,
        JSON.stringify(data),
      )
      signal({ kind: 'event', event: { ...data, id: row!.id, conversation_id: conversationId } })
    },
    newest: () => db.get<{ id: number | null }>('SELECT max(id) AS id FROM events')?.id ?? 0,
    after: (conversationId: string, id: number): ConversationEvent[] =>
      db
        .all<{ id: number; data: string }>(
          'SELECT id, data FROM events WHERE conversation_id = ? AND id > ? ORDER BY id',
          conversationId,
          id,
        )
        .map(row => ({ ...(JSON.parse(row.data) as EventData), id: row.id, conversation_id: conversationId })),
    listen(listener: (signal: Signal) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
