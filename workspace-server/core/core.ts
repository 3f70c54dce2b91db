import type { Context, Hono } from 'hono'
import { localAssistant } from './assistant.ts'
import type { Clock } from './clock.ts'
import { COMMAND_TABLES, createCommands } from './commands.ts'
import { CONVERSATION_TABLES, createConversations } from './conversations.ts'
import type { Database } from './database.ts'
import { createEvents, EVENT_TABLES } from './events.ts'
import type { Faults } from './faults.ts'
import { createFiles, FILE_TABLES } from './files.ts'
import { createMessages, MESSAGE_TABLES } from './messages.ts'
import { createPeople, PEOPLE_TABLES } from './people.ts'
import { createSessions, SESSION_TABLES } from './sessions.ts'
import { createTyping } from './typing.ts'

/** What every area builds on. */
export type Core = ReturnType<typeof createCore>

export function createCore(db: Database, clock: Clock, faults: Faults) {
  db.define(PEOPLE_TABLES + SESSION_TABLES + EVENT_TABLES + CONVERSATION_TABLES + MESSAGE_TABLES)
  db.define(FILE_TABLES + COMMAND_TABLES)
  const events = createEvents(db)
  const people = createPeople(db, clock)
  const conversations = createConversations(db, clock, events, people)
  const typing = createTyping(events)
  const messages = createMessages(db, clock, events, conversations, typing)
  const sessions = createSessions(db, clock, events)
  const files = createFiles(db, clock)
  const commands = createCommands(db)
  const assistant = localAssistant
  return { db, clock, faults, assistant, events, people, conversations, typing, messages, sessions, files, commands }
}

/** Below `/api` somebody is signed in; `c.var.me` is their e-mail. */
export type App = Hono<{ Variables: { me: string } }>
export type Call = Context<{ Variables: { me: string } }>

/** A feature of the workspace: its own tables, its routes, its example data. */
export type Area = {
  tables?: string
  routes(app: App, core: Core): void
  /** Example data beyond people and conversations, written at the first start. */
  sample?(core: Core): void
}
