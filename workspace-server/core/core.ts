import type { Context, Hono } from 'hono'
import { localAssistant } from './assistant.ts'
import { createBodies } from './bodies.ts'
import { createChores } from './chores.ts'
import type { Clock } from './clock.ts'
import { COMMAND_TABLES, createCommands } from './commands.ts'
import { CONVERSATION_TABLES, createConversations, type Conversation } from './conversations.ts'
import type { Database } from './database.ts'
import { createEvents, EVENT_TABLES } from './events.ts'
import type { Faults } from './faults.ts'
import { createFiles, FILE_TABLES } from './files.ts'
import { createMedia, MEDIA_TABLES } from './media.ts'
import { createMessages, MESSAGE_TABLES, type NewMessage } from './messages.ts'
import { localPageWriter } from './pageWriter.ts'
import { createPeople, PEOPLE_TABLES } from './people.ts'
import { createSessions, SESSION_TABLES } from './sessions.ts'
import { createExampleSpeech, createVoiceTrial } from './speech.ts'
import { defineTables } from './tables.ts'
import { exampleTranscriber } from './transcriber.ts'
import { createTyping } from './typing.ts'
import { createWebPages } from './webPages.ts'

/** What every area builds on. */
export type Core = ReturnType<typeof createCore>

/** `data` is the folder in which the workspace keeps what is large; without one that lives in memory. */
export function createCore(db: Database, clock: Clock, faults: Faults, data?: string) {
  defineTables(
    db,
    [
      PEOPLE_TABLES,
      SESSION_TABLES,
      EVENT_TABLES,
      CONVERSATION_TABLES,
      MESSAGE_TABLES,
      FILE_TABLES,
      COMMAND_TABLES,
      MEDIA_TABLES,
    ].join(''),
  )
  const events = createEvents(db)
  const people = createPeople(db, clock)
  const conversations = createConversations(db, clock, events, people)
  const typing = createTyping(events)
  const webPages = createWebPages()
  const messages = createMessages(db, clock, events, conversations, typing, webPages)
  const sessions = createSessions(db, clock, events)
  const files = createFiles(db, clock)
  const bodies = createBodies(data)
  const commands = createCommands(db, clock)
  const chores = createChores()
  const media = createMedia(db, clock)
  const assistant = localAssistant
  const pageWriter = localPageWriter
  const transcriber = exampleTranscriber
  const voiceTrial = createVoiceTrial()
  const speech = createExampleSpeech(voiceTrial)
  return {
    db,
    clock,
    faults,
    assistant,
    chores,
    events,
    people,
    conversations,
    typing,
    messages,
    sessions,
    files,
    bodies,
    commands,
    media,
    pageWriter,
    speech,
    transcriber,
    voiceTrial,
    webPages,
  }
}

/** Below `/api` somebody is signed in; `c.var.me` is their e-mail. */
export type App = Hono<{ Variables: { me: string } }>
export type Call = Context<{ Variables: { me: string } }>

/** A feature of the workspace: its own tables, its routes, its example data. */
export type Area = {
  tables?: string
  routes(app: App, core: Core): void
  /** Writes example data, once in each workspace. People and their conversations are there by then. */
  sample?(core: Core, example: Example): void
  /**
   * The number of the example data, from 1. Raise it when `sample` writes something new: in workspaces that have the old
   * data the area's tables are then emptied, and `sample` runs again.
   */
  edition?: number
}

/** By the name under which a workspace remembers what it has of each. */
export type Areas = Readonly<Record<string, Area>>

export type Example = {
  /** `small` serves tests and has to be ready at once; `full` is what people see. */
  size: 'small' | 'full'
  /** The e-mail of one of the example people. */
  email(firstName: string): string
  /** Finds a conversation by its title. The long one, "Drift", is only there when the data is `full`. */
  conversation(title: string): Conversation | undefined
  /**
   * Writes in a conversation, once in each workspace, by the message's `clientToken`. Whoever had read everything there
   * still has. Does nothing where the conversation isn't.
   */
  say(title: string, author: string, message: NewMessage & { clientToken: string }): void
}
