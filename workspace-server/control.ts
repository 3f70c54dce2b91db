import { Hono } from 'hono'
import { ENVIRONMENTS } from '../common/settings.ts'
import { setDark } from './areas/meetings/calendars.ts'
import { endPortalSessions } from './areas/portal/portal.ts'
import { postInSlack } from './areas/slack/slack.ts'
import type { Fault, KeySwap } from './core/faults.ts'
import type { SessionEnd } from './core/sessions.ts'
import type { VoiceTrial } from './core/speech.ts'
import type { Workspace } from './workspace.ts'

/**
 * The port for tests: makes a running workspace misbehave and looks behind its scenes. It answers on the loopback
 * address alone, and no web page may use it.
 */
export function createControl(workspace: Workspace): Hono {
  const { faults, core, sms } = workspace
  const control = new Hono()
  control.use(async (c, next) => (c.req.header('origin') ? c.json({ error: 'Not for web pages.' }, 403) : next()))
  control.onError((error, c) => c.json({ error: error.message }, 400))

  control.get('/', c => c.json({ running: true }))
  control.post('/faults', async c => {
    const fault = await c.req.json<Fault>()
    if (typeof fault.path !== 'string') return c.json({ error: 'path is missing' }, 400)
    faults.add(fault)
    return c.json({ ok: true })
  })
  control.delete('/faults', c => {
    faults.clear()
    return c.json({ ok: true })
  })
  control.post('/keys/swap', async c => {
    faults.swapKey(await c.req.json<KeySwap>())
    return c.json({ ok: true })
  })
  control.post('/log/rewrite', c => {
    faults.rewriteLog()
    return c.json({ ok: true })
  })
  control.post('/sessions/end', async c => {
    const { email, how } = await c.req.json<{ email: string; how?: SessionEnd }>()
    core.sessions.end(email, how ?? 'revoked')
    return c.json({ ok: true })
  })
  control.post('/clock/advance', async c => {
    core.clock.advance((await c.req.json<{ milliseconds: number }>()).milliseconds)
    return c.json({ now: core.clock.iso() })
  })
  /** One of the example people rings another, and isn't in the room. */
  control.post('/calls', async c => {
    const { from, to, video } = await c.req.json<{ from: string; to: string; video?: boolean }>()
    const company = core.people.companiesOf(from).find(({ slug }) => core.people.worksIn(to, slug))
    if (!company) return c.json({ error: 'They share no company.' }, 400)
    return workspace.fetch(
      new Request(`${ENVIRONMENTS.stage}/api/mote/calls?company=${company.slug}`, {
        method: 'POST',
        headers: { cookie: workspace.signIn(from) },
        body: JSON.stringify({ callees: [to], with_video: video !== false }),
      }),
    )
  })
  control.post('/guests', async c => {
    const { code, name } = await c.req.json<{ code: string; name: string }>()
    const answer = await workspace.fetch(
      new Request(`${ENVIRONMENTS.stage}/mote/${code}/guests`, { method: 'POST', body: JSON.stringify({ name }) }),
    )
    if (!answer.ok) return answer
    // A guest waits for as long as they listen.
    answer.body?.pipeTo(new WritableStream()).catch(console.error)
    return c.json({ ok: true })
  })
  control.post('/media/cut', async c => {
    const { email, seconds } = await c.req.json<{ email: string; seconds: number }>()
    core.media.cut(`u:${email}`, seconds)
    return c.json({ ok: true })
  })
  control.post('/calendar', async c => {
    const { calendar_id: id, dark } = await c.req.json<{ calendar_id: string; dark: boolean }>()
    return setDark(core, id, dark) ? c.json({ ok: true }) : c.json({ error: 'There is no such meeting room.' }, 400)
  })
  control.post('/voice', async c => {
    const { says, abilities } = await c.req.json<Partial<VoiceTrial>>()
    if (says) core.voiceTrial.says = says
    Object.assign(core.voiceTrial.abilities, abilities)
    return c.json(core.voiceTrial)
  })
  control.post('/portal/end', async c => {
    endPortalSessions(core, (await c.req.json<{ email: string }>()).email)
    return c.json({ ok: true })
  })
  control.post('/slack', async c => {
    const { conversation_id: id, author, text } = await c.req.json<{ conversation_id: string; author: string; text: string }>()
    return postInSlack(core, id, author, text) ? c.json({ ok: true }) : c.json({ error: 'There is no such conversation.' }, 400)
  })
  control.get('/sms', c => c.json({ sms }))
  return control
}
