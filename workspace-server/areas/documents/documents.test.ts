/*
 * Runs the document inbox and the voucher workbench through their HTTP routes against a sample
 * workspace and checks that they tell the same story. Each test opens its own workspace with
 * `open`, which fills the shared `workspace`, `ingrid` and `call`, and the hook after each test
 * closes it. Time stands still unless a test advances the clock, so reading a document and posting
 * a voucher are steps the tests trigger themselves. One test compares sample data across routes;
 * the others follow an upload, a chat attachment and a voucher approval through their states.
 */
import { afterEach, expect, test } from 'vitest'
import { INVOICES, totalsOf } from '../../sample/invoices.ts'
import { callAs, createCaller, type Caller } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'
import { documentIdOf } from './sample.ts'

let workspace: Workspace
let ingrid: Caller
let call: ReturnType<typeof callAs>
/**
 * Must run first in a test, since `ingrid`, `call` and the closing hook all use the workspace made
 * here. 'small' holds the first four invoices and no letters; 'full' holds the whole sample.
 */
const open = (seed: 'small' | 'full') => {
  // Documents are read and vouchers posted by the clock, so it goes on only when a test pushes it.
  const now = Date.now()
  workspace = createWorkspace({ seed, clock: () => now })
  ingrid = createCaller(workspace, 'Ingrid')
  call = callAs(workspace, 'Ingrid')
}
afterEach(() => workspace.close())

test('documents, vouchers and papers agree about every invoice', async () => {
  open('full')
  const seen: string[] = []
  for (const company of ['solbakken', 'fjordfrakt']) {
    const { items, summary } = await call(`/voucher-workbench/queue?company=${company}`)
    // The counts may fall short of the list by one item at most.
    expect(Object.values<number>(summary.counts).reduce((sum, count) => sum + count)).toBeGreaterThanOrEqual(items.length - 1)
    for (const { amount, balanced, doc } of items) {
      const card = await call(`/voucher-workbench/card?company=${company}&doc=${doc}`)
      const invoice = INVOICES.find(one => one.company === company && one.number === card.header.invoice_no)!
      const { total } = totalsOf(invoice)
      // The queue, the card's header and the credit side must each give the total worked out
      // afresh from the invoice lines, so a rounding difference in one of them fails here.
      expect([amount, card.header.amount, card.balance.credit]).toEqual([total, total, total])
      expect(card.balance).toMatchObject({ balanced, difference: balanced ? 0 : -0.5 })
      // A voucher without a stored original has had its amounts checked by now; only the file
      // checks are skipped.
      if (!card.original.document_id) continue
      seen.push(card.original.document_id)
      const original = await ingrid.fetch(`/api/documents/${card.original.document_id}/content?company=${company}`)
      const bytes = Buffer.from(await original.arrayBuffer())
      expect(original.headers.get('content-type')).toBe(card.original.files[0].mime_type)
      expect(original.headers.get('content-length')).toBe(String(bytes.length))
      // Drawn papers begin with %PDF; the till receipt is WebP, whose container begins with RIFF.
      expect(bytes.subarray(0, 4).toString()).toMatch(/%PDF|RIFF/)
    }
  }
  // Without this the file checks could be skipped for every voucher and the test would still pass.
  expect(seen).toContain(documentIdOf(INVOICES[0]!))
  const { rows } = await call('/document-inbox/workbench?company=solbakken&tab=all&limit=100')
  for (const invoice of INVOICES.filter(({ company }) => company === 'solbakken')) {
    const row = rows.find((one: any) => one.document_id === documentIdOf(invoice))
    // `rowOf` holds back the read fields while a document is being read, so there is no total to
    // compare. Elsewhere the total is text with two decimals, hence `Number`.
    if (row.processing_status !== 'reading') expect(Number(row.total_amount)).toBe(totalsOf(invoice).total)
  }
  // Fjordfrakt's originals could be fetched above, yet they are stored outside the inbox and must
  // not be counted in it.
  expect((await call('/document-inbox/workbench?company=fjordfrakt')).counts.all).toBe(0)
})

test('an upload is read after a while, and the same file makes no second document', async () => {
  open('small')
  // The default text gives two uploads identical bytes, so the second is a duplicate although its
  // name differs.
  const upload = async (name: string, type: string, text = '%PDF-1.4') => {
    const body = new FormData()
    body.set('file', new File([text], name, { type }))
    const answer = await ingrid.fetch('/api/document-inbox/documents?company=fjordfrakt', { method: 'POST', body })
    return { status: answer.status, ...(await answer.json()) }
  }
  expect(await upload('diesel.pdf', 'application/pdf')).toMatchObject({ status: 200, duplicate: false })
  expect(await upload('igjen.pdf', 'application/pdf')).toMatchObject({ duplicate: true })
  expect(await upload('tur.docx', 'application/msword', 'x')).toMatchObject({ status: 415 })
  const list = async () => (await call('/document-inbox/workbench?company=fjordfrakt&tab=all')).rows
  // `toMatchObject` also compares the length of an array: one row proves that neither the
  // duplicate nor the refused file was listed.
  expect(await list()).toMatchObject([{ title: 'diesel.pdf', processing_status: 'unread', source: 'desk' }])
  workspace.core.clock.advance(4000)
  expect(await list()).toMatchObject([{ processing_status: 'reading' }])
  // 14 seconds after the upload in all; at 4 seconds it was still being read.
  workspace.core.clock.advance(10_000)
  const [document] = await list()
  expect(document.processing_status).toBe('needs_review')

  // A random key makes each call a new command, while `expected_updated_at` stays as it was read
  // before the first one.
  const act = (type: string, note?: string) =>
    call('/commands', {
      type: `document_inbox.${type}`, company: 'fjordfrakt', run: true, idempotency_key: Math.random().toString(),
      payload: { document_id: document.document_id, expected_updated_at: document.updated_at, note },
    })
  expect((await act('archive')).command.status).toBe('failed')
  expect((await act('archive', 'Reklame')).command.status).toBe('confirmed')
  // The document is archived by now, and a finished document answers 'conflict' whatever stamp is
  // sent.
  expect((await act('mark_reviewed')).command.status).toBe('conflict')
  const { events } = await call(`/document-inbox/workbench/${document.document_id}/history?company=fjordfrakt`)
  // Only the archiving is noted; the attempts that failed or conflicted left no event.
  expect(events).toMatchObject([{ kind: 'archived', actor: 'Ingrid Aune', reason: 'Reklame' }])
  expect((await callAs(workspace, 'Jonas')('/document-inbox/workbench?company=fjordfrakt')).status).toBe(403)
})

test('a file of a conversation is filed in the inbox, once', async () => {
  open('small')
  const { conversations } = await ingrid.get('/conversations?company=solbakken')
  const path = `/conversations/${conversations[0].conversation_id}`
  const body = new FormData()
  body.set('file', new File(['%PDF-1.4'], 'kvittering.pdf', { type: 'application/pdf' }))
  const sent = await ingrid.fetch(`/api/team-chat${path}/attachments?company=solbakken`, { method: 'POST', body })
  const { message } = await sent.json()
  const file = () => ingrid.post(`${path}/messages/${message.message_seq}/attachments/0/to-documents?company=solbakken`, { client: 'solbakken' })
  // The calls run one after the other, so the first files the attachment and the second finds it
  // there.
  expect([await file(), await file()]).toEqual([{ duplicate: false }, { duplicate: true }])
  // The clock has not moved, so the document is still unread and belongs to this tab.
  const { rows } = await call('/document-inbox/workbench?company=solbakken&tab=in_progress')
  expect(rows).toMatchObject([{ title: 'kvittering.pdf', source: 'chat' }])
  const original = await ingrid.fetch(`/api/documents/${rows[0].document_id}/content?company=solbakken&download=1`)
  // Getting back the very text that was sent shows that the stored bytes are served, not a drawn
  // paper.
  expect([await original.text(), original.headers.get('content-disposition')]).toEqual(['%PDF-1.4', expect.stringMatching(/^attachment/)])
})

test('a voucher is posted once, whoever approves it', async () => {
  open('small')
  const approve = (who: typeof call, key: string, lines_hash: string, batch_no: string) =>
    who('/commands', {
      type: 'voucher.batch.approve', company: 'solbakken', idempotency_key: key,
      payload: { batch_no, lines_hash, company: 'solbakken', approved: true },
    })
  const read = () => call('/voucher-workbench/card?company=solbakken&doc=20417')
  const { batch_no, lines_hash } = await read()
  expect(await approve(call, 'a', 'older', batch_no)).toMatchObject({ command: { status: 'conflict' } })
  // Key 'a' is used again with the right hash: the conflict before it must not block a new
  // attempt.
  const { command } = await approve(call, 'a', lines_hash, batch_no)
  expect(command.status).toBe('pending')
  // Another person with another key is answered 409 along with Ingrid's pending command, so no
  // second posting starts.
  expect(await approve(callAs(workspace, 'Hanne'), 'b', lines_hash, batch_no)).toMatchObject({ status: 409, command })
  expect(await approve(callAs(workspace, 'Emil'), 'c', lines_hash, '8418')).toMatchObject({ command: { status: 'rejected' } })
  workspace.core.clock.advance(5000)
  expect(await read()).toMatchObject({ status: 'bokfort', primary_action: { enabled: false } })
})
