import { expect, test } from 'vitest'
import { sampleAutomations } from '../../workspace-server/areas/automations/sample.ts'
import { email } from '../../workspace-server/sample/people.ts'
import type { ChannelSettings } from '../api/automations.ts'
import { makeRef, parseRef } from '../api/refs.ts'
import type { ConversationRef } from '../api/types.ts'
import { createWire, INGRID, JONAS } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { growth, morningBrief, notices, postBrief, previewBrief, switchOnGrowth } from './automations.ts'
import { createChannelSettings, type Automation } from './channelSettings.ts'
import { createGrowthWish } from './growthWish.ts'

const office = withWorkspace()
const TUESDAY = Date.parse('2027-03-02T10:00:00Z')

function channel(title: string): ConversationRef {
  const { core } = office.workspace
  if (!core.db.get('SELECT 1 FROM reporting_channels')) {
    core.clock.advance(TUESDAY - core.clock.now())
    sampleAutomations(core)
  }
  const { company, id } = core.db.get<{ company: string; id: string }>('SELECT * FROM conversations WHERE title = ?', title)!
  return makeRef(company, id)
}

const told = createNoticeStore()

async function open<Settings extends ChannelSettings, Preview>(
  me: string,
  title: string,
  automation: Automation<Settings, Preview>,
) {
  const ref = channel(title)
  const wire = createWire(office.workspace, me)
  const chat = await office.signIn(me, { fetch: wire.fetch })
  const store = createChannelSettings(chat, ref, automation, { notices: told })
  const state = store.getState
  await state().load()
  const value = (key: string) => state().settings?.menu.controls.find(one => one.key === key)?.value
  return { chat, ref, state, store, value, wire }
}
const fault = (path: string, more: object) => office.workspace.faults.add({ path, times: 1, ...more })
const said = (ref: ConversationRef) => {
  const { company, id } = parseRef(ref)
  const { conversations, messages } = office.workspace.core
  return messages.page(conversations.seat(INGRID, company, id), { limit: 50 }).messages
}

test('who saves second reads that somebody was faster, sees their choice and goes on', async () => {
  const ingrid = await open(INGRID, 'Kundevekst', growth)
  const ase = await open(email('Åse'), 'Kundevekst', growth)
  await eventually(() => expect(ingrid.state().preview).toMatchObject({ current: 3, total: 12 }))

  expect(await ase.state().save('percent', 35)).toBe(true)
  expect(ase.state()).toMatchObject({ busy: '', changed: ['Terskel: 20 → 35 %'] })
  await eventually(() => expect(ase.state().preview).toMatchObject({ current: 2 }))

  // What was typed may go: the newest settings are there.
  expect(await ingrid.state().save('amount', 1000)).toBe(true)
  expect(ingrid.state()).toMatchObject({
    changed: [],
    error: '',
    info: 'Noen andre endret innstillingene nettopp. Viser den nyeste versjonen — velg på nytt.',
  })
  expect([ingrid.value('percent'), ingrid.value('amount')]).toEqual([35, 5000])
  // Whoever has closed them believes that it is saved.
  const toldOf = () => told.getState().notices.map(({ text }) => text)
  expect(toldOf()).toEqual([expect.stringMatching(/^Kundevekst: Noen andre endret/)])
  await ingrid.state().save('amount', 1000)
  expect(toldOf()).toEqual([])
  expect(ingrid.state()).toMatchObject({ info: '', changed: ['Minste beløp: 5 000 → 1 000 kr'] })
})

test('one change at a time; one that fails says so, and one whose answer got lost is looked up', async () => {
  const { state, value } = await open(INGRID, 'Kundevekst', growth)
  expect(await Promise.all([state().save('percent', 25), state().save('amount', 1)])).toEqual([true, false])
  expect([value('percent'), value('amount')]).toEqual([25, 5000])

  fault('/growth', { method: 'PATCH', status: 429, body: { error: 'rate_limited' } })
  expect(await state().save('percent', 30)).toBe(false)
  expect(state()).toMatchObject({ changed: [], error: 'For mange endringer på ett minutt — vent litt.' })
  // Nobody looks at the settings any more.
  expect(told.getState().notices).toMatchObject([{ text: 'Kundevekst: For mange endringer på ett minutt — vent litt.' }])
  fault('/growth', { method: 'PATCH', cut: true })
  expect(await state().save('percent', 30)).toBe(true)
  expect([state().error, value('percent')]).toEqual(['', 30])
  fault('/growth', { method: 'PATCH', status: 200, body: { ok: true } })
  expect(await state().save('percent', 40)).toBe(false)
  expect([state().error, value('percent')]).toEqual(['Det gikk ikke. Prøv igjen.', 30])
})

test('members read everything and change nothing', async () => {
  const { chat, ref, state, value, wire } = await open(JONAS, 'Kundevekst', growth)
  expect(state().settings?.can_change).toBe(false)
  expect(await state().save('percent', 1)).toBe(false)
  expect([state().error, value('percent')])
    .toEqual(['Bare eieren av samtalen eller en selskapsadministrator kan endre dette.', 20])
  const notice = createChannelSettings(chat, channel('Varsler fra driften'), notices, { notices: told })
  await notice.getState().load()
  expect(notice.getState().phase).toBe('forbidden')
  const strange = createChannelSettings(chat, channel('Produksjon'), morningBrief, { notices: told })
  await strange.getState().load()
  expect(strange.getState().phase).toBe('missing')
  wire.isDown = true
  const offline = createChannelSettings(chat, ref, growth, { notices: told })
  await offline.getState().load()
  expect(offline.getState()).toMatchObject({ phase: 'error', error: 'Kunne ikke hente innstillingene.' })
})

test('a channel without settings of its own gets some', async () => {
  const { ref, state, store } = await open(INGRID, 'Kundevekst Fjordfrakt', growth)
  expect(state()).toMatchObject({ phase: 'missing', settings: null })
  await switchOnGrowth(store, ref)
  expect(state()).toMatchObject({ phase: 'ready', settings: { can_change: true } })
  await eventually(() => expect(state().preview?.total).toBe(12))
})

test('a wish becomes a suggestion, for one or for all, and an owner takes it once', async () => {
  const { chat, ref, state, value } = await open(INGRID, 'Kundevekst', growth)
  const wish = createGrowthWish(chat, ref)
  const ask = async (text: string, share = false) => {
    wish.getState().setWish(text)
    await wish.getState().ask(share)
    return wish.getState()
  }
  expect((await ask('Noe helt annet')).error).toContain('Fikk ikke et forslag denne gangen.')
  expect(await ask('Bare de store kundene som har sluttet å sende. Helst på vers', true)).toMatchObject({
    error: '',
    suggestion: {
      changed: ['Minste beløp: 5 000 → 10 000 kr', 'Signaler: Bestiller mer, Bestiller mindre, Har sluttet → Har sluttet'],
      unsupported: 'Helst på vers',
      preview: { removed: [{ name: 'Hotell Utsikten', signal_label: 'Bestiller mer' }, { name: 'Parken Selskapslokale' }] },
    },
  })
  expect(value('amount')).toBe(5000)
  const { actions } = cardIn(said(ref).at(-1)!.card)
  const press = () => chat.getState().client.forCompany('solbakken').post(actions[0]!.path, actions[0]!.body)

  const changed = await wish.getState().apply(state().settings!.revision)
  expect(wish.getState()).toMatchObject({ wish: '', suggestion: null })
  state().adopt(changed!)
  await eventually(() => expect([value('amount'), state().changed.length]).toEqual([10_000, 2]))
  await expect(press()).rejects.toMatchObject({ status: 409, body: { detail: 'Noen andre har endret innstillingene siden.' } })

  await ask('Ikke Moa Kantine')
  await state().save('percent', 50)
  expect(await wish.getState().apply(state().settings!.revision)).toBeNull()
  expect(wish.getState()).toMatchObject({ wish: 'Ikke Moa Kantine', error: expect.stringContaining('mens forslaget sto her') })
})
type Button = { path: string; body: object }
const cardIn = (card: unknown) =>
  ({ actions: (card as { blocks: { items?: Button[] }[] }).blocks.at(-1)!.items! })

test('a brief is previewed, posted once a day, and comes by itself the next morning', async () => {
  const { ref, state, store } = await open(INGRID, 'Morgenbrief', morningBrief)
  const { core } = office.workspace
  expect(state().settings).toMatchObject({ enabled: true, last_run_status: 'posted', next_run_at: '2027-03-03T06:00:00.000Z' })
  await previewBrief(store, ref)
  expect(state()).toMatchObject({ preview: 'Ingenting å melde siden sist.', info: expect.stringContaining('En rolig dag') })

  const routes = channel('Ruter i dag')
  office.write(email('Kjell'), routes, 'Fergen kl. 14 er innstilt.')
  const before = said(ref).length
  // The answer gets lost, but the brief is out.
  fault('/report/run', { cut: true })
  expect(await postBrief(store, ref)).toBe(false)
  await postBrief(store, ref)
  expect(state()).toMatchObject({ info: 'Dagens brief var allerede postet — ingen ny melding.', error: '' })
  expect(said(ref).slice(before).map(({ body }) => body)).toEqual([expect.stringContaining('Forsinkelser: 1\n• Fergen kl. 14')])

  core.clock.advance(24 * 3_600_000)
  await state().load()
  expect(said(ref).length).toBe(before + 2)
  await state().save('enabled', false)
  expect(state()).toMatchObject({ preview: null, settings: { enabled: false, next_run_at: '' } })
})

test('what is written in the channel of notices changes the same settings', async () => {
  const { ref, state, value } = await open(INGRID, 'Varsler fra driften', notices)
  office.write(INGRID, ref, 'Bare hyggelig!', 'Ikke vis test', 'ikke vis AI')
  office.write(JONAS, ref, 'bare prod')
  expect(said(ref).slice(-6).map(({ body }) => body)).toEqual([
    'Ikke vis test', 'Miljøer: Produksjon, Stage, Test → Produksjon, Stage', 'ikke vis AI',
    'Ord som holdes ute: sikkerhetskopi → sikkerhetskopi, AI', 'bare prod',
    'Bare en plattform-administrator kan endre hva kanalen viser.',
  ])
  await state().load()
  expect([value('environments'), value('muted_words')]).toEqual([['prod', 'stage'], ['sikkerhetskopi', 'AI']])
  await state().save('muted_words', ['🥐'.repeat(500)])
  expect(state().error).toBe('')
})

test('what a colleague has put on a list of the channel of notices, or taken off it, stays so', async () => {
  const { state, value } = await open(INGRID, 'Varsler fra driften', notices)
  const colleague = await open(INGRID, 'Varsler fra driften', notices)
  await colleague.state().save('muted_words', ['sikkerhetskopi', 'AI'])
  expect(await state().save('muted_words', ['sikkerhetskopi', 'test'])).toBe(true)
  expect(value('muted_words')).toEqual(['sikkerhetskopi', 'AI', 'test'])

  await colleague.state().load()
  await colleague.state().save('muted_words', ['AI', 'test'])
  expect(await state().save('muted_words', ['sikkerhetskopi', 'test'])).toBe(true)
  expect(value('muted_words')).toEqual(['test'])

  fault('/notices', { method: 'GET', status: 503 })
  expect([await state().save('muted_words', []), value('muted_words')]).toEqual([false, ['test']])
})

test('a late answer about one channel says nothing of another, and odd controls leave the others alone', async () => {
  const { ref, state, store, chat } = await open(INGRID, 'Kundevekst', growth)
  const control = { key: 'percent', kind: 'number', label: 'Terskel', value: 'ti' }
  const menu = { controls: [null, { kind: 'toggle' }, control, control, { key: 'x', kind: 'multi', options: 'ingen' }, { key: 'y' }] }
  fault('/growth', { method: 'GET', status: 200, body: { growth: { revision: 1, can_change: true, menu } } })
  await store.getState().load()
  expect(state().settings!.menu.controls.map(({ key, label, options }) => [key, label, options.length]))
    .toEqual([['percent', 'Terskel', 0], ['percent', 'Terskel', 0], ['x', 'x', 0], ['y', 'y', 0]])

  fault('/growth', { method: 'GET', delay: 30 })
  const late = createChannelSettings(chat, ref, growth, { notices: told })
  const load = late.getState().load()
  await chat.getState().signOut()
  await load
  expect(late.getState().settings).toBeNull()
})
