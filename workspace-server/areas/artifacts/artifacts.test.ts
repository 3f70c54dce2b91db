/*
 * Drives a fresh workspace through its own routes as named people and checks what they get back.
 * The caller from `callAs` gives the answer's fields together with its `status`, so success and
 * refusal are read the same way. The tests lean on the example data: who works where, who leads,
 * which screens there are and what the pages say. `beforeEach` makes a new workspace and
 * `afterEach` closes it, so nothing shown or trashed in one test reaches the next.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { callAs } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
beforeEach(() => void (workspace = createWorkspace()))
afterEach(() => workspace.close())

/**
 * Spread into each start. The empty `version_id` means that no version is pinned, and a key
 * written after the spread wins, as `file_id` does for Jonas.
 */
const page = { file_id: 'artifact-plan', version_id: '', title: '', company: 'solbakken' }

test('a screen shows what was put there last, and a late stop ends nobody else', async () => {
  const [ingrid, jonas] = [callAs(workspace, 'Ingrid'), callAs(workspace, 'Jonas')]
  expect(await ingrid('/tv/cast/start', { device_id: 'butikken', ...page }))
    .toMatchObject({ device_name: 'Skjerm i butikken', position_available: true })
  // A screen holds one showing, so this replaces Ingrid's. Her position and stop below then match
  // no row, and the 0.25 expected later can only be Jonas's.
  await jonas('/tv/cast/start', { device_id: 'butikken', ...page, file_id: 'artifact-design' })
  await ingrid('/tv/cast/position', { device_id: 'butikken', position: 0.5, tab: 'a' })
  await ingrid('/tv/cast/stop', { device_id: 'butikken' })
  await jonas('/tv/cast/position', { device_id: 'butikken', position: 0.25, tab: '' })
  const { showing } = await ingrid('/tv/screens/butikken')
  expect(showing).toMatchObject({ title: 'Nettbutikk', position: 0.25 })
  // Shared screens come first, by name, and the personal one last. A screen where nothing is shown
  // has no `showing` at all.
  expect((await ingrid('/tv/cast/targets?company=solbakken')).devices).toEqual([
    { device_id: 'pauserommet', name: 'Pauserommet', personal: false },
    { device_id: 'butikken', name: 'Skjerm i butikken', personal: false, showing: { by: 'Jonas Berg', title: 'Nettbutikk' } },
    { device_id: 'hjemme', name: 'Stua hjemme', personal: true },
  ])
  // Ingrid's own screen answers Jonas as if it did not exist.
  expect((await jonas('/tv/cast/start', { device_id: 'hjemme', ...page })).status).toBe(404)

  // The page runs where no cookie is, and nobody can make up an address.
  const shown = await workspace.fetch(new Request(showing.address))
  expect(shown.headers.get('content-security-policy')).toMatch(/^sandbox allow-scripts/)
  expect(await shown.text()).toContain('Solbakken bakeri')
  // Changing the end of the token is enough to be turned away, with the same 410 as an address
  // whose time is over.
  expect((await workspace.fetch(new Request(`${showing.address.slice(0, -1)}_`))).status).toBe(410)

  const { file } = await ingrid('/drive/files/artifact-design')
  // The trash leaves the showing in its table. The screen falls back to its name because the file
  // is no longer found.
  expect(await ingrid('/drive/files/artifact-design/trash', file)).toMatchObject({ status: 200 })
  expect(await ingrid('/tv/screens/butikken')).toEqual({ status: 200, name: 'Skjerm i butikken' })
})

test('live numbers are for leaders, and the menu says which modules there are', async () => {
  const ask = { client: 'solbakken', binding: 'owner.sales' }
  const numbers = await callAs(workspace, 'Ingrid')('/commerce-analytics/owner/binding', ask)
  expect(numbers.rows[0]).toEqual({ name: 'Molde sentrum', amount: 184_320 })
  expect((await callAs(workspace, 'Emil')('/commerce-analytics/owner/binding', ask)).status).toBe(403)
  const { nav, sections } = await callAs(workspace, 'Ingrid')('/menu?company=solbakken')
  // A hidden module stays in the menu with its flag. `production` has its own label, and the
  // absent `labelKey` is gone from the JSON.
  expect([nav.at(-1), sections[1]]).toEqual([{ section: 'accounting', hidden: true }, { key: 'production', label: 'Bakeriet' }])
})

test('a search finds the words that can be read on a page, not its data', async () => {
  const ingrid = callAs(workspace, 'Ingrid')
  const { files } = await ingrid('/drive/search?q=steinovn')
  expect(files).toMatchObject([{ title: 'Nytt bakeri i Molde', matched: ['content'] }])
  expect(files[0].snippet).toContain('Steinovn AS')
  expect((await ingrid('/drive/search?q=lease_until')).files).toEqual([])
  expect((await ingrid('/drive/search?q=molde')).files[0]).toMatchObject({ matched: ['name'] })
})
