// @vitest-environment happy-dom
import { act, type ReactNode } from 'react'
import { createRoot, type Root } from 'react-dom/client'
import { Headers, Request, Response } from 'undici'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createWire, INGRID } from '../../chat-core/chat/testing/client.ts'
import { withWorkspace } from '../../chat-core/chat/testing/office.ts'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { createShellStore } from '../../chat-core/shell/shell.ts'
import { HostProvider } from '../host.tsx'
import { StoresProvider, type Stores } from '../stores.tsx'
import { ServerScreen } from './ServerScreen.tsx'
import { ServerScreenBody } from './ServerScreenBody.tsx'

const office = withWorkspace()
let place: HTMLElement
let root: Root
beforeEach(() => {
  // React warns about updates in `act` unless this flag is set.
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true)
  // Those of the page's stand-in send no cookies.
  for (const [name, real] of Object.entries({ Headers, Request, Response })) vi.stubGlobal(name, real)
  place = document.createElement('div')
  root = createRoot(place)
})
// Unmounting goes first, as it still needs the flag that `unstubAllGlobals` takes away.
afterEach(async () => {
  await act(() => root.unmount())
  vi.unstubAllGlobals()
})

/**
 * Signs in through the wire's `fetch`, so that a test can count requests, and starts in the
 * company 'fjordfrakt'. Repeated calls of `draw` go to the same root: they update what is there,
 * unless a key or a component differs.
 */
async function open() {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  await chat.getState().selectCompany('fjordfrakt')
  const stores = { chat, notices: createNoticeStore(), shell: createShellStore(chat) } as Stores
  const draw = (content: ReactNode) =>
    act(() => root.render(
      <HostProvider host={{ openLink: async () => {} }}><StoresProvider stores={stores}>{content}</StoresProvider></HostProvider>,
    ))
  const eventually = (text: string) =>
    vi.waitFor(async () => {
      // Lets React finish what an answer has set in motion before the text is read; `waitFor`
      // repeats both until the text is there.
      await act(async () => {})
      expect(place.textContent).toContain(text)
    })
  return { chat, draw, eventually, shell: stores.shell, wire }
}

/**
 * Shows `driving` from the nearest data above, so the number after the label tells which data
 * reached it.
 */
const figure = (label: string) => ({ type: 'stat-card', props: { label, path: 'driving' } })
const source = (endpoint: string, ...children: object[]) => ({ type: 'summary', dataSource: { kind: 'summary', endpoint }, children })
const fleet = '/api/reports/fleet'

test('figures hold below their source, and one that fails takes nothing else with it', async () => {
  const { draw, eventually, wire } = await open()
  // A function, so that each draw gets new objects with the same content.
  const body = () => [{
    type: 'page',
    props: { data: { driving: 70 } },
    children: [
      source(fleet, figure('Inne'), { type: 'stack', props: { data: { driving: 80 } }, children: [figure('Innerst')] }),
      source('/api/reports/nothing', figure('Borte')),
      source('https://evil.example/api', figure('Utenfra')),
      source('//evil.example/api', figure('Skjult')),
      figure('Ute'),
    ],
  }]
  await draw(<ServerScreenBody runsSources body={body()} />)
  // 3 is the fleet's answer, and 80 the inner stack's own data, which wins over it. The failing
  // source shows its message in place of "Borte". The two sources with foreign addresses fall back
  // to the page's 70.
  await eventually('Inne3Innerst80Kunne ikke hente tallene.Utenfra70Skjult70Ute70')
  // The same page, as another answer of the server would bring it.
  await draw(<ServerScreenBody runsSources body={body()} />)
  // Still one request after the second draw: `DataScope` compares sources by content, so new
  // objects alone don't load again.
  expect(wire.count(fleet)).toBe(1)
  expect(wire.calls.join()).not.toContain('evil')

  // The new key mounts everything afresh, so no earlier answer can be left over. Without
  // `runsSources`, figures below a source show the page's 70.
  await draw(<ServerScreenBody key="answer" runsSources={false} body={body()} />)
  await eventually('Inne70Innerst80Borte70')
  // These are the two from the first draw, one for the fleet and one for the source that fails.
  expect(wire.count('/api/reports')).toBe(2)
})

test('a page stands, whatever its nodes hold', async () => {
  const { draw } = await open()
  let deep: object = figure('Dypt')
  // 1000 grids inside each other, to see that depth alone doesn't bring the page down.
  for (let level = 0; level < 1000; level += 1) deep = { type: 'grid', children: [deep] }
  const rows = Array.from({ length: 10_000 }, (_, index) => ({ label: `Rad ${index}`, value: null }))
  const types = [
    'stat-row', 'stat-card', 'list', 'record-detail', 'summary-table', 'summary-cards', 'summary-chart', 'bar-list', 'tabs',
    'markdown', 'conversation', 'web-view', 'template:list@v1', 'constructor', 7,
  ]
  // Each of the 15 types meets each of these 6 values, both as props and as children, which makes
  // 90 nodes.
  const odd = [null, 'x', 7, [null, 3, 'x'], {}, { cards: 1, columns: {}, fields: 'x', items: 5, series: 2, path: [], limit: 'x' }]
  const body = [
    ...types.flatMap(type => odd.map(props => ({ type, props, children: props }))),
    deep,
    { type: 'page', props: { data: { rows } }, children: [
      { type: 'list', props: { path: 'rows' } },
      { type: 'summary-table', props: { path: 'rows', columns: [{ key: 'label' }] } },
    ] },
  ]
  await draw(<ServerScreenBody runsSources body={body} portalHref="/sider/x" />)
  // This is the text of the error boundary, so one renderer that throws would bring it up.
  expect(place.textContent).not.toContain('Kunne ikke hente siden')
  // The list stops at its usual 20, Rad 0 to Rad 19, and the table shows 10 of 10,000. Both stand
  // after the first 12 nodes, so this also shows that the deferred rest is drawn.
  expect(place.textContent).toContain('Rad 19')
  expect(place.textContent).not.toContain('Rad 20')
  expect(place.textContent).toContain('9990 rader til i Zelto')
})

test('a page that comes late doesn\'t take the place of the next one', async () => {
  const { chat, draw, eventually, shell } = await open()
  // The delay holds the first page back until the next one has been asked for.
  office.workspace.faults.add({ path: 'screens/flaten', delay: 150 })
  await draw(<ServerScreen slug="flaten" />)
  await act(() => chat.getState().selectCompany('solbakken'))
  await draw(<ServerScreen slug="kafe-maken" />)
  await eventually('Fast kunde siden 2019')
  // Longer than the delay of 150, so the late answer has had time to come and be dropped by
  // `useLoaded`.
  await act(() => new Promise(resolve => setTimeout(resolve, 200)))
  expect(place.textContent).not.toContain('Flåten')

  // The same name elsewhere is another page, or none.
  await act(() => chat.getState().selectCompany('fjordfrakt'))
  await eventually('Selskapet har ikke denne siden.')
  // The lists show one company, and the menu leads to a page of the selected one.
  await act(() => shell.getState().setCompanyFilter('solbakken'))
  await eventually('Fast kunde siden 2019')
  await draw(<ServerScreen slug="flaten" />)
  // 'solbakken' is asked first and lacks this page, so `fetchPage` goes on to the selected
  // 'fjordfrakt'.
  await eventually('Flåten i dag')
})
