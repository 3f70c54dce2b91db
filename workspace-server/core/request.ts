/** Reading what a call brings: everything is checked here, once. */
import { Refusal } from './answers.ts'
import type { Seat } from './conversations.ts'
import type { Call, Core } from './core.ts'

export type Body = Record<string, unknown>

export async function readBody(c: Call): Promise<Body> {
  const body: unknown = await c.req.json().catch(() => null)
  if (typeof body !== 'object' || body === null || Array.isArray(body)) throw new Refusal(400, 'Ugyldig forespørsel.')
  return body as Body
}

export function text(value: unknown): string {
  return typeof value === 'string' ? value : ''
}

export function optionalText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined
}

export function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter(item => typeof item === 'string') : []
}

/** A whole number of at least 0, from a query, a path or a body. */
export function whole(value: unknown): number | undefined {
  const number = typeof value === 'string' && value !== '' ? Number(value) : value
  return typeof number === 'number' && Number.isSafeInteger(number) && number >= 0 ? number : undefined
}

/** The seat of whoever calls, in the conversation that the path names. */
export function seatOf(c: Call, { conversations }: Core): Seat {
  return conversations.seat(c.var.me, c.req.query('company') ?? '', c.req.param('id') ?? '')
}

/** The message that a path names. */
export function pathSeq(c: Call): number {
  return whole(c.req.param('seq')) ?? 0
}

export function pageSize(c: Call, standard = 50, most = 200): number {
  return Math.min(Math.max(whole(c.req.query('limit')) ?? standard, 1), most)
}
