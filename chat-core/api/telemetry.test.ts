/*
 * Runs `SpanRecorder` twice: behind the client of a signed-in chat, where real calls produce the
 * spans, and alone with a fixed random number. Both senders push to an array before their first
 * await, so the arrays are filled as soon as a flush returns, and the checks need no waiting.
 */
import { expect, test } from 'vitest'
import { directWith, INGRID, JONAS } from '../chat/testing/client.ts'
import { withWorkspace } from '../chat/testing/office.ts'
import { SpanRecorder, type FinishedSpan } from './telemetry.ts'

const office = withWorkspace()

test('measured calls tell how long they took, and nothing about anybody', async () => {
  const spans = new SpanRecorder()
  const sent: FinishedSpan[] = []
  const headers: (string | undefined)[] = []
  const chat = await office.signIn(INGRID, { spans })
  const { fetcher } = chat.getState().client
  // Wraps the fetcher that was in place, so calls are still answered while their `traceparent` is
  // noted.
  chat.getState().client.setFetcher((url, init) => {
    headers.push((init.headers as Record<string, string>).traceparent)
    return fetcher!(url, init)
  })
  // A ratio of 2 is clamped to 1, and `Math.random()` stays below 1, so no call escapes the
  // sample.
  spans.configure({ app: 'zelto-chat-desktop', platform: 'linux' }, async batch => void sent.push(...batch), 2)
  const ref = directWith(chat, JONAS)
  await chat.getState().openConversation(ref)
  await chat.getState().send('Koden er kanelsnurr')
  await chat.getState().client.get('/api/team-chat/contact', { query: { email: JONAS } })
  // Only the span's name matters here, so a refusal is swallowed.
  await chat.getState().client.del(`/api/team-chat/conversations/x/members/${encodeURIComponent(JONAS)}`).catch(() => {})
  spans.flush()
  spans.stop()

  expect(sent.map(span => span.name)).toContain('client.DELETE /api/team-chat/conversations/x/members/{email}')
  // The text is one that no random id can spell.
  expect(JSON.stringify(sent)).not.toMatch(/kanelsnurr|@|%40|jonas|ingrid/i)
  const [span] = sent
  expect(headers).toContain(`00-${span!.trace_id}-${span!.span_id}-01`)
  expect(span!.attributes).toMatchObject({ 'zelto.app': 'zelto-chat-desktop', 'http.status_code': 200 })
})

test('spans wait for a sender, leave in full batches, and a failed upload is forgotten', () => {
  const spans = new SpanRecorder(() => 0.5)
  // Forcing skips the draw, not the need for a sender.
  expect(spans.begin('early', {}, true)).toBeNull()
  const batches: number[] = []
  spans.configure({ app: 'test' }, async batch => {
    batches.push(batch.length)
    throw new Error('no network')
  }, 0)
  // The ratio is 0 and the draw 0.5; 0.5 < 0 is false.
  expect(spans.begin('outside the sample', {})).toBeNull()
  for (let call = 0; call < 25; call += 1) spans.begin('call', {}, true)!.finish()
  // The 24th finished span fills the buffer and sends it; the 25th waits alone. The failed batch
  // isn't put back.
  expect([batches, spans.pending().length]).toEqual([[24], 1])
  spans.stop()
})
