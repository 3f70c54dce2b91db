/** The encrypted body in which a secure message travels: one content, and its key sealed for every device. */
export type SecureEnvelope = {
  v: 1
  alg: 'x3dh-dr-v1'
  /** The sending device. */
  from: string
  payload: string
  /** The sending device's own entry first. */
  keys: EnvelopeKey[]
}

export type EnvelopeKey = { to: string; ct: string }

/** Whether a message carries an envelope at all. What is inside is read with care, entry by entry. */
export function isSecureEnvelope(value: unknown): value is { from: string; payload: string; keys: unknown[] } {
  if (typeof value !== 'object' || value === null) return false
  const { v, from, payload, keys } = value as Record<string, unknown>
  return v === 1 && typeof payload === 'string' && typeof from === 'string' && Array.isArray(keys)
}
