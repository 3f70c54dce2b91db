/*
 * Tests the vault through its HTTP routes, against the sample entries: that a value doesn't slip
 * out, who reaches which entry at what level, and when showing is refused. Each test gets a
 * workspace of its own, so that the shares and events of one don't reach the next. `vaultOf` gives
 * a caller for one person and one company, and checks the cache header on each answer it fetches.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createCaller } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace()
})
afterEach(() => workspace.close())

/** Calls the vault as somebody; the answer's text is kept for a look at everything that left. */
function vaultOf(name: string, company = 'solbakken') {
  const { fetch } = createCaller(workspace, name)
  const call = async (method: string, path: string, body?: object): Promise<any> => {
    // The company goes into the same query string, so a path's own query is cut off and put on
    // again behind it: `/alarm/audit?limit=1` ends in `&limit=1`.
    const [way, query = ''] = path.split('?')
    const answer = await fetch(`/backend/api/vault/secrets${way}?company=${company}&${query}`, {
      method,
      headers: { 'Content-Type': 'application/json' },
      body: body && JSON.stringify(body),
    })
    expect(answer.headers.get('cache-control')).toBe('no-store')
    return { status: answer.status, ...(await answer.json()) }
  }
  return { get: (path: string) => call('GET', path), post: (path: string, body = {}) => call('POST', path, body), call }
}

/**
 * The line break and the trailing space have to come back untouched, which would fail if the value
 * were trimmed on its way in.
 */
const key = { name: 'Nøkkel', secret_type: 'api_key', visibility: 'team', value: 'linje 1\nlinje 2 ', scope: 'company' }

test('a value leaves in the answer that shows it, and nowhere else', async () => {
  const ingrid = vaultOf('Ingrid')
  const { secret } = await ingrid.post('', key)
  const path = `/${secret.secret_id}`
  // JSON leaves out the undefined `value`, so the PUT changes fields only and the old value can
  // still be asked for below.
  const others = [
    secret,
    await ingrid.get(''),
    await ingrid.get('?q=linje'),
    await ingrid.get(path),
    await ingrid.call('PUT', path, { ...key, value: undefined, notes: 'ny' }),
    await ingrid.get(`${path}/audit`),
  ]
  // Looks for the first line only: the line break is escaped in JSON, so a search for the whole
  // value would find nothing even if it had leaked.
  expect(JSON.stringify(others)).not.toContain('linje 1')
  expect(await ingrid.post(`${path}/reveal`)).toMatchObject({ value: key.value })
  expect((await ingrid.get('?q=linje')).secrets).toEqual([])
})

test('who may see, show and manage an entry', async () => {
  const [ingrid, hanne, silje] = [vaultOf('Ingrid'), vaultOf('Hanne'), vaultOf('Silje')]
  expect((await ingrid.get('/regnskap')).secret).toMatchObject({ my_level: 'view', can_reveal: false })
  expect(await ingrid.post('/regnskap/reveal')).toMatchObject({ status: 403, error: 'reveal_required' })
  expect(await ingrid.get('/regnskap')).not.toHaveProperty('shares')
  // Somebody without a level gets 404, as if there were no entry. Once it is shared with them at
  // `reveal`, trying to manage it gives 403 instead.
  expect(await silje.get('/regnskap')).toMatchObject({ status: 404 })
  expect(await hanne.post('/regnskap/shares', { grantee_email: 'silje.moen@solbakken.example', level: 'reveal' }))
    .toMatchObject({ ok: true })
  expect(await silje.post('/regnskap/reveal')).toMatchObject({ status: 200 })
  expect(await silje.post('/regnskap/disable')).toMatchObject({ status: 403 })
  for (const grantee_email of ['tariq.hussain@fjordfrakt.example', 'vilde@kafemaken.example', 'x']) {
    expect(await hanne.post('/regnskap/shares', { grantee_email, level: 'view' })).toMatchObject({ status: 400 })
  }

  // Another company, somebody's own, the platform's.
  expect(await vaultOf('Ingrid', 'fjordfrakt').get('/kortterminal')).toMatchObject({ status: 404 })
  expect(await vaultOf('Silje', 'fjordfrakt').get('')).toMatchObject({ status: 403 })
  // Personal entries follow their owner, whichever company is chosen.
  expect((await vaultOf('Ingrid', 'fjordfrakt').get('?scope=personal')).secrets).toHaveLength(2)
  for (const scope of ['personal', 'platform']) expect((await silje.get(`?scope=${scope}`)).secrets).toEqual([])
  expect(await silje.post('', { ...key, scope: 'platform' })).toMatchObject({ status: 403 })
})

test('showing is refused with a reason, ten a minute are enough, and the log has every try', async () => {
  const ingrid = vaultOf('Ingrid')
  const refusals = { alarm: 'step_up_required', 'gammelt-nett': 'disabled', fraktnokkel: 'reveal_off' }
  for (const [id, error] of Object.entries(refusals)) {
    expect(await ingrid.post(`/${id}/reveal`)).toMatchObject({ status: 403, error })
    expect((await ingrid.get(`/${id}/audit?limit=1`)).events).toMatchObject([{ action: 'reveal_denied' }])
  }
  // The refusals above don't use up the budget, as only `revealed` events count. Ten pass and the
  // eleventh gets 429.
  for (let count = 0; count < 10; count++) await ingrid.post('/kortterminal/reveal')
  expect(await ingrid.post('/kortterminal/reveal')).toMatchObject({ status: 429, error: 'reveal_budget' })
  // Moves the one-minute window past all ten.
  workspace.core.clock.advance(60_001)
  expect(await ingrid.post('/kortterminal/reveal')).toMatchObject({ status: 200 })

  // The lock is met before anything is written, so the name sent along isn't saved either.
  expect(await ingrid.call('PUT', '/temperatur', key)).toMatchObject({ status: 409, error: 'rotation_locked' })
  expect((await ingrid.get('/temperatur')).secret.name).toBe('Temperaturmåling i kjølerom')
})
