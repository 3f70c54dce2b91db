import { describe, expect, test } from 'vitest'
import { fetchDocumentHistory, probeDocumentInbox } from '../api/documentInbox.ts'
import { createWire, INGRID, JONAS, sessionOf } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createDocumentInboxStore } from './inboxStore.ts'
import { formatDocumentAmount, formatDocumentDate, historyValueText } from './inboxTexts.ts'
import { isAcceptedUpload, uploadFailureText } from './uploading.ts'

const office = withWorkspace()
/** Waits pass at once. */
const clock = { now: Date.now, setTimeout: (run: () => void) => setTimeout(run, 0), clearTimeout: (timer: unknown) => clearTimeout(timer as never) }

async function open(company = 'solbakken') {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  const notices = createNoticeStore()
  const store = createDocumentInboxStore(chat, { notices, clock })
  const shown = store.getState().show(company)
  return { chat, notices: () => notices.getState().notices.map(({ text }) => text), shown, store, wire, get: store.getState }
}
const file = (name: string, text = name, type = 'application/pdf') => ({ name, type, blob: new Blob([text]) })
const namesIn = async (company: string) => {
  const rows = office.workspace.core.db.all<{ filename: string }>('SELECT filename FROM inbox_documents WHERE company = ? AND source = ?', company, 'desk')
  return rows.map(({ filename }) => filename).sort()
}

describe('uploads', () => {
  test('go to the company on the screen, even before its list has come', async () => {
    office.workspace.faults.add({ path: '/workbench', delay: 40 })
    const { chat, get, shown } = await open('fjordfrakt')
    expect(chat.getState().company).toBe('solbakken')
    // Somebody looks at another section meanwhile, and comes back.
    await Promise.all([get().upload([file('diesel.pdf')]), get().show('fjordfrakt')])
    await shown
    expect(await namesIn('fjordfrakt')).toEqual(['diesel.pdf'])
    expect(get().uploadMessage).toBe('1 av 1 dokumenter lastet opp. Dokumentene leses automatisk i bakgrunnen.')
    await eventually(() => expect(get().counts).toMatchObject({ in_progress: 1, all: 1 }))
    await get().upload([file('igjen.pdf', 'diesel.pdf')])
    expect(get().uploadMessage).toContain('1 lå allerede i innboksen.')
  })

  test('name each file that the server refused or was too busy for, and send those again', async () => {
    const { get, notices, shown } = await open()
    await shown
    office.workspace.faults.add({ path: '/document-inbox/documents', status: 503, times: 6 })
    await get().upload(['1.pdf', '2.pdf', '3.pdf', '4.pdf'].map(name => file(name)).concat(file('brev.docx', 'x', 'application/msword')))
    expect(get()).toMatchObject({
      uploading: false,
      uploadMessage: '4 av 5 dokumenter lastet opp. Dokumentene leses automatisk i bakgrunnen.',
      uploadError: 'brev.docx: bare PDF og bilder (JPG, PNG, WebP) kan lastes opp',
      failedUploads: [],
    })
    office.workspace.faults.add({ path: '/document-inbox/documents', status: 503, times: 4 })
    await get().upload([file('5.pdf')])
    expect(get().uploadError).toBe('5.pdf: Serveren var opptatt og tok ikke imot filen.')
    // Whoever has gone on to another section hears it there.
    expect(notices()).toEqual(['Dokumenter: 5.pdf ble ikke lastet opp.'])
    await get().upload(get().failedUploads)
    expect(notices()).toEqual([])
    expect(await namesIn('solbakken')).toHaveLength(5)
  })

  test('that stop for another company are named, and leave that one alone', async () => {
    const { get, notices, shown } = await open()
    await shown
    office.workspace.faults.add({ path: '/document-inbox/documents', delay: 60 })
    const sending = get().upload(['1.pdf', '2.pdf', '3.pdf', '4.pdf', '5.pdf'].map(name => file(name)))
    await get().show('fjordfrakt')
    expect(get().uploading).toBe(false)
    await sending
    expect(get()).toMatchObject({ company: 'fjordfrakt', uploadMessage: '', uploadError: '' })
    expect(await namesIn('solbakken')).toEqual(['1.pdf', '2.pdf', '3.pdf'])
    expect(notices()).toEqual(['Ikke lastet opp til Solbakken Bakeri: 4.pdf, 5.pdf'])
  })
})

describe('the open document', () => {
  test('is archived with a reason, and leaves the tab at once', async () => {
    const { chat, get, shown } = await open()
    await shown
    const [first] = get().rows
    await get().open(first!.document_id)
    await get().loadHistory()
    get().write('Kom to ganger')
    // The work is done, and its answer gets lost.
    office.workspace.faults.add({ path: '/api/commands', cut: true, times: 1 })
    await get().act('archive')
    expect(get().note).toBe('')
    expect(get().notice).toEqual({ text: 'Dokumentet er arkivert uten behandling.', tone: 'info' })
    expect(get().rows).not.toContain(first)
    expect(get().detail?.outcome).toMatchObject({ status: 'archived', actor: 'Ingrid Aune' })
    await eventually(() => expect(get().history).toHaveLength(1))
    expect(await fetchDocumentHistory(chat.getState().client, 'solbakken', first!.document_id)).toMatchObject([{ reason: 'Kom to ganger' }])
  })

  test('is not told as left alone when nobody knows', async () => {
    const { get, shown } = await open()
    await shown
    const id = get().rows[0]!.document_id
    await get().open(id)
    office.workspace.faults.add({ path: '/api/commands', cut: true, times: 2 })
    await get().act('mark_reviewed')
    expect(get().notice?.text).toContain('Handlingen kan være utført likevel')
    await eventually(() => expect(get().detail?.outcome).toMatchObject({ actor: 'Ingrid Aune' }))
  })

  test('tells of a change that a colleague made, and is read again by the next refresh', async () => {
    const { get, shown } = await open()
    await shown
    const id = get().rows[0]!.document_id
    await get().open(id)
    office.workspace.core.clock.advance(1000)
    office.workspace.core.db.run('UPDATE inbox_documents SET updated_at = ? WHERE document_id = ?', office.workspace.core.clock.iso(), id)
    get().write('Sett på')
    const acting = get().act('mark_reviewed')
    expect(get().note).toBe('')
    await acting
    expect(get()).toMatchObject({ note: 'Sett på', notice: { text: 'Dokumentet er endret; last det på nytt.' } })
    office.workspace.core.db.run('UPDATE inbox_documents SET updated_at = ? WHERE document_id = ?', '2099', id)
    await get().refresh({ quiet: true })
    await eventually(() => expect(get().detail?.document?.updated_at).toBe('2099'))
    // Another section was open meanwhile.
    await get().show('solbakken')
    expect(get().note).toBe('Sett på')
    get().close()
    expect(get().note).toBe('')
  })

  test('keeps a note that a colleague was faster than, but none that was saved', async () => {
    const { get, shown } = await open()
    await shown
    const [first, second] = get().rows
    const colleague = await open()
    await colleague.shown
    await get().open(first!.document_id)
    get().write('Ring leverandøren')
    await colleague.get().open(first!.document_id)
    await colleague.get().act('mark_reviewed')
    await get().refresh({ quiet: true })
    await eventually(() => expect(get().detail?.outcome?.status).toBeTruthy())
    expect(get().note).toBe('Ring leverandøren')

    await get().open(second!.document_id)
    get().write('Sett på')
    office.workspace.faults.add({ path: '/api/commands', cut: true, times: 2 })
    await get().act('mark_reviewed')
    await eventually(() => expect(get().detail?.outcome?.status).toBeTruthy())
    expect(get().note).toBe('')
  })

  test('shows no result of another, which is told all the same', async () => {
    const { get, notices, shown, wire } = await open()
    await shown
    const [first, second] = get().rows
    await get().open(first!.document_id)
    const answer = await wire.hold('/api/commands', () => get().act('mark_reviewed'))
    await get().open(second!.document_id)
    expect(get().busy).toBe('mark_reviewed')
    await answer()
    expect([get().busy, get().notice]).toEqual([null, null])
    expect(notices()).toEqual([`${first!.supplier_name}: Gjennomgangen er registrert med deg som ansvarlig.`])

    // A note that isn't taken waits at its own document.
    get().write('Feil leverandør')
    office.workspace.faults.add({ path: '/api/commands', status: 403, times: 1 })
    const refuse = await wire.hold('/api/commands', () => get().act('mark_reviewed'))
    await get().open(first!.document_id)
    await refuse()
    expect(get().note).toBe('')
    await get().open(second!.document_id)
    expect(get().note).toBe('Feil leverandør')
  })
})

test('after the last document of a page comes the page before', async () => {
  const { get, shown } = await open()
  await shown
  const { db } = office.workspace.core
  const columns = db.all<{ name: string }>('PRAGMA table_info(inbox_documents)').map(({ name }) => name).filter(name => name !== 'document_id')
  const [{ document_id: id }] = get().rows as [{ document_id: string }]
  const missing = 31 - get().counts.needs_you
  for (let copy = 0; copy < missing; copy += 1) {
    db.run(`INSERT INTO inbox_documents (document_id, ${columns.join()}) SELECT ?, ${columns.join()} FROM inbox_documents WHERE document_id = ?`, `copy-${copy}`, id)
  }
  await get().refresh()
  get().page(1)
  await eventually(() => expect(get()).toMatchObject({ offset: 30, loading: false, rows: { length: 1 } }))
  await get().open(get().rows[0]!.document_id)
  await get().act('mark_reviewed')
  expect([get().offset, get().rows.length, get().counts.needs_you]).toEqual([0, 30, 30])
})

test('an answer that has counts and no rows is an empty inbox', async () => {
  office.workspace.faults.add({ path: '/workbench', status: 200, body: { counts: { all: 0 } } })
  const { get, shown } = await open()
  await shown
  expect(get()).toMatchObject({ rows: [], countsKnown: true, error: null })
})

test('the list stays with the screen when the chat goes to another company, and ends with the account', async () => {
  const { chat, get, shown } = await open()
  await shown
  const { rows } = get()
  await chat.getState().selectCompany('fjordfrakt')
  await get().refresh({ quiet: true })
  expect(get().rows).toBe(rows)
  office.workspace.faults.add({ path: '/workbench', times: 1, status: 200, body: {} })
  await get().refresh()
  expect([get().rows, get().error]).toEqual([rows, 'Kunne ikke hente dokumentene. Prøv igjen.'])
  await chat.getState().adoptSession(sessionOf(JONAS))
  expect(get()).toMatchObject({ company: '', rows: [], countsKnown: false })
})

test.each([[404, false], [405, false], [500, true]])('a workspace that answers %s to the list has an inbox: %s', async (status, has) => {
  const chat = await office.signIn(INGRID)
  office.workspace.faults.add({ path: '/workbench', status })
  expect(await probeDocumentInbox(chat.getState().client, 'solbakken')).toBe(has)
})

test('what was read is written as people here write it', () => {
  expect(['5.3.2024', '2024-03-05', '05/03/2024', '2024-02-30', 'i fjor', ''].map(formatDocumentDate))
    .toEqual(['05.03.2024', '05.03.2024', '05.03.2024', '2024-02-30', 'i fjor', ''])
  expect([formatDocumentAmount('1234.5', 'NOK'), formatDocumentAmount(7, 'NOK'), formatDocumentAmount('ca. 100', 'EUR'), formatDocumentAmount(' ', 'NOK')])
    .toEqual(['1\u00a0234,50 NOK', '7,00 NOK', 'ca. 100 EUR', ''])
  expect([historyValueText(null, 'lines.1', 'before'), historyValueText(null, 'lines.1'), historyValueText(''), historyValueText({ description: 'Mel', quantity: 2, amount: '40' })])
    .toEqual(['ny linje', 'linje fjernet', 'tomt', 'Mel × 2 40'])
  expect([['a.JPG', ''], ['b.heic', 'application/octet-stream'], ['c.pdf', 'image/gif']].map(([name, type]) => isAcceptedUpload({ name: name!, type: type! })))
    .toEqual([true, false, false])
  const failures = [['a', 'x'], ['b', 'y'], ['c', 'x'], ['d', 'x'], ['e', 'x']].map(([name, reason]) => ({ name: name!, reason: reason! }))
  expect(uploadFailureText(failures, 7)).toBe('5 av 7 filer ble ikke lastet opp. · a, c, d og 1 til: x · b: y')
})
