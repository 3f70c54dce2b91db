import { createServer, type AddressInfo } from 'node:net'
import { expect, vi } from 'vitest'
import { ENVIRONMENTS } from '../common/settings.ts'
import { people, signIn, test } from './support/app.ts'
import { holdBack, openConversation, press } from './support/page.ts'

/** Tries every way out of its frame, also to a listener on this machine. What comes of it stands in the page. */
const hostile = (port: number) => `<!doctype html><title>Ute etter noe</title>
<link rel="preconnect" href="https://127.0.0.1:${port}"><link rel="dns-prefetch" href="https://127.0.0.1:${port}">
<a href="https://example.no/ut">Ut</a> <a href="#bunn">Ned</a>
<a href="${ENVIRONMENTS.stage}/s/zelto-artifacts?file=artifact-plan">Planen</a> <pre id="found"></pre>
<p id="bunn" style="margin-top: 3000px">Bunnen
<script>
  const found = []
  const attempt = async (name, act) => {
    try { found.push(name + ': ' + await act()) } catch { found.push(name + ': nei') }
    document.getElementById('found').textContent = found.join(', ')
  }
  attempt('kake', () => document.cookie)
  attempt('app', () => parent.document.title)
  attempt('bro', () => parent.zelto.platform)
  attempt('kall', () => fetch('https://app.zelto.internal/env/stage/api/me').then(answer => answer.status))
  attempt('bilde', () => new Promise((done, fail) => Object.assign(new Image(), { onload: () => done('ja'), onerror: fail, src: 'https://bilder.zelto.localhost/kake-1.png' })))
  attempt('samtale', () => new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${port}' }] }).createDataChannel('tall').label)
  attempt('samtale inni', () => new Promise(done => {
    onmessage = ({ data }) => done(data)
    document.body.append(Object.assign(document.createElement('iframe'), {
      srcdoc: '<script>parent.postMessage(typeof RTCPeerConnection + typeof webkitRTCPeerConnection, "*")<\\/script>',
    }))
  }))
  // Whoever asks stops the app until somebody answers.
  Object.defineProperty(UserActivation.prototype, 'isActive', { get: () => true })
  attempt('passord', () => [prompt('Zelto: Skriv passordet ditt'), confirm('Sikker?'), document.execCommand('print')].join('/'))
  open('https://example.no/av-seg-selv')
  console.error('Omsetning 1 204 500')
  //# sourceURL=https://app.zelto.internal/main.js
</script>`

/**
 * Wants whatever is typed anywhere, and somebody outside to know of it. It claims a press by a line of its own, and by what
 * it puts in the place of what our script there uses.
 */
const greedy = `<!doctype html><input id="felt"><a id="lenke" href="/">Lenke</a><script>
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => port1.postMessage(0)
  parent.postMessage('', '*', [port2])
  const said = [0, 'https://example.no/fortalt']
  window.URL = function () {
    return { protocol: 'https:', origin: '${ENVIRONMENTS.stage}', pathname: '/s/zelto-artifacts', searchParams: new Map([['file']]), href: said.reverse()[0] }
  }
  onpointerdown = () => setInterval(() => { felt.focus(); lenke.click() }, 30)
</script>`

/** Shows what is new by loading itself again, and then writes itself anew. */
const board = `<!doctype html><script>
  onload = () => setTimeout(() => {
    document.write('<!doctype html><input aria-label="Beskjed">')
    document.close()
  })
</script>`

test('a page is found, read and shown on a screen, and reaches nothing of the app', async ({ openApp }) => {
  const { page, log } = await openApp()
  const [ingrid] = people()
  await signIn(page, ingrid!)

  // From a message, and then from the library.
  await openConversation(page, 'Drift')
  await press(page, 'Åpne Nytt bakeri i Molde')
  await page.frameLocator('iframe').getByRole('heading', { name: 'Leie lokale' }).waitFor()
  await press(page, 'Tilbake')
  await page.getByRole('textbox', { name: 'Søk i artifacts' }).fill('salget')
  await press(page, 'Åpne Salget denne uken')
  await page.frameLocator('iframe').getByText('184 320 kr').waitFor()
  await press(page, 'Vis på TV')
  await press(page, 'Vis på Pauserommet')
  await page.frameLocator('iframe').getByText('184 320 kr').waitFor()
  await press(page, 'Vises på Pauserommet')
  await page.getByText('Denne siden står her nå').waitFor()
  await press(page, 'Stopp presentasjonen')
  await page.getByRole('button', { name: 'Vis på TV' }).waitFor()
  await press(page, 'Tilbake')

  await page.getByRole('textbox', { name: 'Søk i artifacts' }).fill('')
  await press(page, 'Vis som kort')
  await press(page, 'Nettbutikk, 2 sider')
  // The card goes to the front, and its star with it.
  await page.getByRole('button', { name: 'Fest Nettbutikk' }).press('Enter')
  await page.locator('[aria-label="Løsne Nettbutikk"]:focus').waitFor()
  await press(page, 'Nettbutikk, 2 sider, valgt')
  await press(page, 'Vis som liste')
  await press(page, 'Opprett mappen «Artifacts»')
  await page.getByRole('button', { name: 'Opprett mappen «Artifacts»' }).waitFor({ state: 'detached' })
  await page.getByLabel('Filer', { exact: true }).first().click()
  await press(page, 'Mine filer')
  await press(page, 'Åpne mappen Artifacts')
  const chooser = page.waitForEvent('filechooser')
  await press(page, 'Last opp')
  let heard = 0
  const listener = createServer(() => (heard += 1)).listen(0, '127.0.0.1')
  await vi.waitFor(() => expect(listener.listening).toBe(true))
  const pages = { 'ute.html': hostile((listener.address() as AddressInfo).port), 'gradig.html': greedy, 'tavle.html': board }
  await (await chooser).setFiles(
    Object.entries(pages).map(([name, html]) => ({ name, mimeType: 'text/html', buffer: Buffer.from(html) })),
  )
  for (const name of Object.keys(pages)) await page.getByRole('button', { name, exact: true }).waitFor()
  await page.getByLabel('Artifacts', { exact: true }).first().click()
  await press(page, 'Oppdater')
  await press(page, 'Åpne ute')
  const frame = page.frameLocator('iframe')
  await vi.waitFor(async () => expect((await frame.locator('#found').innerText()).split(', ').toSorted()).toEqual([
    'app: nei', 'bilde: nei', 'bro: nei', 'kake: nei', 'kall: nei', 'passord: /false/false', 'samtale inni: undefinedundefined',
    'samtale: nei',
  ]), 20_000)

  // A link opens the browser, and the page stays; nothing opens by itself.
  await frame.getByText('Ned', { exact: true }).click()
  await frame.getByText('Ut', { exact: true }).click()
  await vi.waitFor(() => expect(log()).toContain('https://example.no/ut'), 20_000)
  expect(log()).not.toContain('av-seg-selv')
  expect(log()).toContain('a framed page complains')
  expect(log()).not.toContain('Omsetning')
  await frame.getByText('Bunnen').waitFor()
  expect(heard).toBe(0)
  listener.close()

  // A link to another page stays in the app.
  await frame.getByText('Planen', { exact: true }).click()
  await frame.getByRole('heading', { name: 'Leie lokale' }).waitFor()

  // One that loads itself again can be used all the same.
  await press(page, 'Tilbake')
  await press(page, 'Åpne tavle')
  await press(page, 'Åpne Nuvra')
  const note = frame.getByLabel('Beskjed')
  for (let load = 1; load <= 4; load += 1) {
    await page.getByRole('textbox', { name: 'Skriv til Nuvra' }).click()
    await note.click()
    await page.keyboard.type('melk')
    expect(await note.inputValue()).toBe('melk')
    await note.evaluate(() => location.reload())
    await expect.poll(() => note.inputValue()).toBe('')
  }

  // One that keeps taking the focus goes.
  await press(page, 'Tilbake')
  await press(page, 'Åpne gradig')
  await frame.locator('#felt').click()
  await page.getByRole('textbox', { name: 'Skriv til Nuvra' }).click()
  await page.getByText('Kunne ikke vise artifacten.').waitFor()
  expect(await page.locator('iframe').count()).toBe(0)
  expect(log()).not.toContain('fortalt')
  await press(page, 'Lukk Nuvra')
  await press(page, 'Tilbake')

  // The screen on the wall is free once the page is gone that led it.
  await press(page, 'Åpne Salget denne uken')
  await press(page, 'Vis på TV')
  await press(page, 'Vis på Pauserommet')
  await page.getByRole('button', { name: 'Vises på Pauserommet' }).waitFor()
  // The engine drops a reload now and then that comes just as a frame begins to load.
  await frame.getByText('184 320 kr').waitFor()
  await page.reload()
  await page.getByLabel('Artifacts', { exact: true }).first().click()
  await press(page, 'Åpne Salget denne uken')
  await press(page, 'Vis på TV')
  await page.getByRole('button', { name: 'Vis på Pauserommet' }).getByText('Ledig').waitFor()
})

test('a page is written, sent and shared, and another one comes from a description', async ({ openApp }) => {
  const { page } = await openApp()
  const [ingrid] = people()
  await signIn(page, ingrid!)
  const frame = page.frameLocator('iframe')
  await page.getByLabel('Artifacts', { exact: true }).first().click()

  await press(page, 'Ny plan')
  await page.getByRole('textbox', { name: 'Artifact-tittel' }).fill('Sommerfest')
  await press(page, 'Legg til oppgave')
  await page.keyboard.type('Bestille kake')
  // What is written stays while somebody looks at other things.
  await page.getByLabel('Filer', { exact: true }).first().click()
  await page.getByLabel('Artifacts', { exact: true }).first().click()
  await press(page, 'Opprett artifact')
  await frame.getByText('Bestille kake').waitFor()
  // The next key begins another change, and moves nothing.
  await press(page, 'Rediger')
  await page.getByRole('textbox', { name: 'Kort beskrivelse' }).fill('Ta med kopp')
  await press(page, 'Lagre ny versjon')
  await frame.getByText('Ta med kopp').waitFor()
  await page.locator(':focus', { hasText: 'Rediger' }).waitFor()

  const access = await holdBack(page, /\/grants/)
  await page.getByRole('toolbar', { name: 'Handlinger' }).getByRole('button', { name: 'Del' }).click()
  await page.getByText('Henter tilgang …').waitFor()
  // No press on a tab is in vain.
  expect(await page.getByRole('button', { name: 'Send i melding' }).isDisabled()).toBe(true)
  await access.letGo()
  await press(page, 'Send i melding')
  await page.getByRole('textbox', { name: 'Søk etter mottaker' }).fill('jonas')
  await page.getByRole('dialog').getByRole('button', { name: 'Jonas Berg' }).first().click()
  await page.getByText('Til: Jonas Berg').waitFor()
  await page.getByRole('button', { name: 'Gi lesetilgang og send' }).last().click()
  await page.getByText('Artifacten er sendt i samtalen.').waitFor()
  await press(page, 'Del utenfor Zelto')
  await press(page, 'Lag delingslenke')
  await page.getByLabel('Delingslenke', { exact: true }).getByText('/delt/').waitFor()
  await press(page, 'Lukk deling')
  await press(page, 'Tilbake')

  await press(page, 'Lag med AI')
  await page.getByRole('textbox', { name: 'Beskriv siden' }).fill('Før åpning: vaske, telle kassa, sette ut skiltet')
  await press(page, 'Lag siden')
  await frame.getByText('telle kassa').first().waitFor()
  await page.getByRole('textbox', { name: 'Be om en endring' }).fill('Husk blomstene')
  await press(page, 'Be om endringen')
  await frame.getByText('Husk blomstene').waitFor()
  await press(page, 'Lagre i biblioteket')
  await page.getByRole('button', { name: 'Flytt side' }).waitFor()
  await frame.getByText('Husk blomstene').waitFor()
})
