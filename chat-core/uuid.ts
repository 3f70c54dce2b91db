/** An id that nobody else draws. */
export function newUuid(): string {
  // Pages outside a secure context have the random source, but not this function.
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID()
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  return Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('')
}
