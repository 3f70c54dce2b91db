/*
 * Runs a whole workspace server inside one process: it opens the database, loads the example data
 * and answers web requests through a single `fetch`. Each request passes `answer`, which applies
 * an ordered fault, and then goes by its address to one of the special handlers or to the Hono
 * app. In the app the order of registration matters: sign-in routes come first, then the session
 * check, then the areas, and last a page for the remaining GETs. The core, the database below it
 * and the faults are shared by everything until `close`.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { getCookie } from 'hono/cookie'
import { Hono, type MiddlewareHandler } from 'hono'
import { html } from 'hono/html'
import { ENVIRONMENTS, STAGE_ALIAS } from '../common/settings.ts'
import { accountArea } from './areas/account.ts'
import { agentsArea } from './areas/agents/agents.ts'
import { artifactsArea } from './areas/artifacts/artifacts.ts'
import { isShownPage, serveShownPage } from './areas/artifacts/shownPages.ts'
import { adminArea } from './areas/admin/admin.ts'
import { assistantArea } from './areas/assistant/assistant.ts'
import { attachmentsArea, isFileAddress, serveFile } from './areas/attachments.ts'
import { automationsArea } from './areas/automations/automations.ts'
import { bankArea } from './areas/bank/bank.ts'
import { calendarArea } from './areas/calendar/calendar.ts'
import { cardsArea } from './areas/cards.ts'
import { chatAppArea } from './areas/chatApp.ts'
import { commandsArea } from './areas/commands.ts'
import { companiesArea } from './areas/companies.ts'
import { conversationsArea } from './areas/conversations.ts'
import { creditArea } from './areas/credit/credit.ts'
import { documentsArea } from './areas/documents/documents.ts'
import { driveArea } from './areas/drive/drive.ts'
import { isLinkedFile, serveLinkedFile } from './areas/drive/links.ts'
import { feedArea } from './areas/feed/feed.ts'
import { invitesArea } from './areas/invites.ts'
import { exampleDeviceArea, keysArea } from './areas/keys.ts'
import { languageArea } from './areas/language.ts'
import { mailArea } from './areas/mail/mail.ts'
import { meetingsArea } from './areas/meetings/meetings.ts'
import { messagesArea } from './areas/messages.ts'
import { movingArea } from './areas/moving.ts'
import { notificationsArea } from './areas/notifications.ts'
import { ordersArea } from './areas/orders.ts'
import { phonebookArea } from './areas/phonebook.ts'
import { isPictureAddress, servePicture } from './areas/pictures.ts'
import { portalArea } from './areas/portal/portal.ts'
import { createPortalSite, isPortalAddress } from './areas/portal/site.ts'
import { screensArea } from './areas/screens.ts'
import { searchArea } from './areas/search.ts'
import { signInRoutes } from './areas/signIn.ts'
import { page } from './areas/signInPage.ts'
import { slackArea } from './areas/slack/slack.ts'
import { streamArea } from './areas/stream.ts'
import { tasksArea } from './areas/tasks.ts'
import { vaultArea } from './areas/vault/vault.ts'
import { voiceArea } from './areas/voice/voice.ts'
import { vouchersArea } from './areas/vouchers/vouchers.ts'
import { aiWatchArea } from './areas/workQueues/aiWatch.ts'
import { approvalsArea } from './areas/workQueues/approvals.ts'
import { casesArea } from './areas/workQueues/cases.ts'
import { ticketsArea } from './areas/workQueues/tickets.ts'
import { errorAnswer } from './core/answers.ts'
import { createClock } from './core/clock.ts'
import { createCore, type App, type Areas, type Core, type Example } from './core/core.ts'
import { openDatabase } from './core/database.ts'
import { ConnectionCut, createFaults, type Faults } from './core/faults.ts'
import { SESSION_COOKIE } from './core/sessions.ts'
import { openSample, type SamplePerson } from './sample/sample.ts'

/** Every feature of the workspace. A new one is a file in `areas/` and a line here. */
const AREAS: Areas = {
  accountArea,
  companiesArea,
  chatAppArea,
  conversationsArea,
  messagesArea,
  streamArea,
  attachmentsArea,
  searchArea,
  invitesArea,
  commandsArea,
  movingArea,
  languageArea,
  assistantArea,
  phonebookArea,
  notificationsArea,
  mailArea,
  keysArea,
  exampleDeviceArea,
  driveArea,
  artifactsArea,
  cardsArea,
  ordersArea,
  tasksArea,
  documentsArea,
  vouchersArea,
  approvalsArea,
  casesArea,
  ticketsArea,
  aiWatchArea,
  creditArea,
  slackArea,
  bankArea,
  calendarArea,
  feedArea,
  screensArea,
  meetingsArea,
  vaultArea,
  adminArea,
  voiceArea,
  portalArea,
  automationsArea,
  // Last, so that the examples of the others are no news to the agents.
  agentsArea,
}

export type WorkspaceOptions = {
  /** The data folder. Without one everything lives in memory. */
  data?: string
  /** Milliseconds since the epoch; tests set their own time. */
  clock?: () => number
  /** `small` is ready at once and serves unit tests; `full` has the long thread and the long list. */
  seed?: Example['size']
  /** Hears each text message as it is sent. */
  onSms?: (message: TextMessage) => void
}

export type Workspace = {
  /** Answers any request to `stage.`, `dev.`, `prod.`, `test.` and `files.zelto.localhost`. */
  fetch(request: Request): Promise<Response>
  /** The example people, with their passwords. */
  people: readonly SamplePerson[]
  /** Signs a person in and answers the text of the `Cookie` header. */
  signIn(email: string): string
  /** Makes the workspace misbehave. */
  faults: Faults
  /** What lies behind the routes: a test can write as a colleague, end sessions or push the clock on. */
  core: Core
  /** Text messages, oldest first; no phone network is near. */
  sms: readonly TextMessage[]
  /**
   * Ends the workspace for good: later requests fail with `ConnectionCut`, and a second call does
   * nothing.
   */
  close(): void
}

export type TextMessage = { phone: string; text: string }

export function createWorkspace({ data, clock: now, seed = 'small', onSms }: WorkspaceOptions = {}): Workspace {
  // The mode lets only the owner into a folder created here; one that already exists keeps its own
  // permissions.
  if (data) mkdirSync(data, { recursive: true, mode: 0o700 })
  const db = openDatabase(data ? join(data, 'workspace.db') : null)
  const faults = createFaults()
  const core = createCore(db, createClock(now), faults, data)
  const people = openSample(core, AREAS, seed, data)

  // This same array is handed out as `sms`, so a test that holds it sees later messages too.
  // `onSms` is called after the push and finds its message already in the list.
  const sms: TextMessage[] = []
  const app = createApp(core, (phone, text) => {
    sms.push({ phone, text })
    onSms?.({ phone, text })
  })

  const portal = createPortalSite(core)
  let closed = false

  return {
    async fetch(request) {
      // `createTransport` turns this into the TypeError that fetch throws for a lost connection,
      // so a client sees a closed workspace as a server that is down.
      if (closed) throw new ConnectionCut()
      // Wrapped in a function so that `answer` decides whether the work happens at all. The first
      // address that matches wins and the app takes the rest; what is served before it doesn't
      // pass the app's middleware, session check included.
      const work = () => {
        if (isLinkedFile(request.url)) return serveLinkedFile(request, core)
        if (isShownPage(request.url)) return serveShownPage(request, core)
        if (isPortalAddress(request.url)) return portal.fetch(request)
        if (isPictureAddress(request.url)) return servePicture(request)
        return isFileAddress(request.url) ? serveFile(request, core) : app.fetch(request)
      }
      return answer(request, faults, work)
    },
    people,
    // Starts a session without asking for a password. The `name=value` text can be sent as the
    // `Cookie` header as it stands.
    signIn: email => `${SESSION_COOKIE}=${core.sessions.start(email.toLowerCase())}`,
    faults,
    core,
    sms,
    close() {
      if (closed) return
      // Set before anything is torn down, so that no new request reaches a closing database. The
      // signal goes out while the database is still open.
      closed = true
      core.events.signal({ kind: 'closing' })
      core.typing.close()
      db.close()
    },
  }
}

/**
 * Compared as whole strings with the `Origin` header, so an entry has to match in scheme, host and
 * port.
 */
const ORIGINS: readonly string[] = [...Object.values(ENVIRONMENTS), STAGE_ALIAS]

function createApp(core: Core, sendSms: (phone: string, text: string) => void): App {
  const app: App = new Hono()
  app.onError(errorAnswer)
  app.notFound(c => c.json({ error: 'Finnes ikke her.' }, 404))
  app.use('*', (_c, next) => {
    core.chores.run()
    return next()
  })
  // Registered ahead of `requireSession`, since Hono runs handlers in the order they were added;
  // after it, signing in would itself need a session.
  signInRoutes(app, core, sendSms)

  // Both refusals are 401, but only an ended session carries a `reason`, which lets a client tell
  // "logged out" from "never signed in".
  const requireSession: MiddlewareHandler<{ Variables: { me: string } }> = async (c, next) => {
    const session = core.sessions.state(getCookie(c, SESSION_COOKIE))
    if (!session) return c.json({ error: 'Du er ikke logget inn.' }, 401)
    if (session.ended) return c.json({ error: 'Du er logget ut.', reason: session.ended }, 401)
    const origin = c.req.header('origin')
    // Browsers attach cookies by themselves, so a valid session doesn't prove which site sent the
    // call. From an unlisted origin a POST gets 403 while a GET goes on; a request without the
    // header passes as well.
    if (c.req.method !== 'GET' && origin && !ORIGINS.includes(origin)) {
      return c.json({ error: 'Forespørselen kommer fra et fremmed sted.' }, 403)
    }
    // Area handlers behind the check read the caller's email from `me`.
    c.set('me', session.email)
    return next()
  }
  app.use('/api/*', requireSession)
  app.use('/backend/api/*', requireSession)
  for (const area of Object.values(AREAS)) area.routes(app, core)
  // Has to stay last, or it would answer GETs meant for the areas. An unknown path below `/api`
  // still meets the session check first, so without a session it gives 401 rather than 404.
  app.get('*', c => {
    const found = core.webPages.find(c.req.path)
    if (!found) return c.notFound()
    const { heading, sentence = '' } = found
    return page(c, html`<h1>${heading}</h1><p>${sentence} Her fortsetter Zelto på nettet. Prøvemiljøet har bare denne siden.</p>`, 200, heading)
  })
  return app
}

/** One request, with whatever misbehaviour was ordered for it. */
async function answer(request: Request, faults: Faults, work: () => Response | Promise<Response>): Promise<Response> {
  const fault = faults.take(request)
  if (fault?.delay) await new Promise(resolve => setTimeout(resolve, fault.delay))
  // Whoever gave up while the server was busy doesn't want it done any more.
  if (request.signal.aborted) throw new ConnectionCut()
  // A status fault answers without running `work`, so nothing is changed. With a delay of 200 and
  // a status of 503, the caller waits 200 ms and gets the 503; a `cut` in the same fault has no
  // effect.
  if (fault?.status) {
    return Response.json(fault.body ?? { error: 'Bestilt feil.' }, { status: fault.status, headers: fault.headers })
  }
  const response = await work()
  // Here the work is already done and only its answer is lost, so a write has taken effect
  // although the caller sees a broken connection. Cancelling the body tells an open stream to stop
  // producing.
  if (fault?.cut) {
    await response.body?.cancel()
    throw new ConnectionCut()
  }
  return response
}
