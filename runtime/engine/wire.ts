/**
 * Turns the values that cross the bridge into JSON texts and back, with what JSON leaves out: `undefined`, numbers
 * like `NaN`, dates and bytes. Pages run this function from its text, so it uses nothing outside itself.
 */
export function createWire() {
  // Chosen once per side: with `Buffer` present the base64 work goes through it, otherwise through
  // the methods of `Uint8Array` itself.
  const isNode = typeof Buffer !== 'undefined'
  type Tagged = { $: string; v?: unknown }

  function pack(value: unknown): unknown {
    switch (typeof value) {
      case 'undefined':
        return { $: 'undefined' }
      case 'number':
        // JSON would write `NaN` and the infinities as null, so they travel as text: `-Infinity`
        // becomes { $: 'number', v: '-Infinity' }.
        return Number.isFinite(value) ? value : { $: 'number', v: String(value) }
      case 'function':
      case 'symbol':
      case 'bigint':
        throw new TypeError('An object could not be cloned.')
    }
    if (value === null || typeof value !== 'object') return value
    if (Array.isArray(value)) return value.map(pack)
    // An invalid date has the time `NaN`, which is why the time is packed too.
    if (value instanceof Date) return { $: 'date', v: pack(value.getTime()) }
    if (value instanceof ArrayBuffer) return { $: 'buffer', v: toBase64(new Uint8Array(value)) }
    // Sends just the stretch the view covers, not its whole buffer. Every kind of view comes back
    // as a `Uint8Array`.
    if (ArrayBuffer.isView(value)) {
      return { $: 'bytes', v: toBase64(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) }
    }
    const fields = Object.fromEntries(Object.entries(value).map(([name, field]) => [name, pack(field)]))
    // An object with a `$` field of its own is wrapped, or `unpack` would take it for a tag: { $:
    // 'date' } travels as { $: 'object', v: { $: 'date' } }.
    return '$' in fields ? { $: 'object', v: fields } : fields
  }

  function unpack(value: unknown): unknown {
    if (value === null || typeof value !== 'object') return value
    if (Array.isArray(value)) return value.map(unpack)
    if (!('$' in value)) return unpackFields(value)
    const { $: tag, v } = value as Tagged
    switch (tag) {
      case 'number':
        return Number(v)
      case 'date':
        return new Date(unpack(v) as number)
      case 'bytes':
        return fromBase64(v as string)
      case 'buffer':
        return fromBase64(v as string).buffer
      case 'object':
        // Goes straight to the fields, since `unpack` would read their `$` as a tag again.
        return unpackFields(v as object)
      // The tag 'undefined' ends here, as does an unknown one.
      default:
        return undefined
    }
  }

  function unpackFields(fields: object) {
    return Object.fromEntries(Object.entries(fields).map(([name, field]) => [name, unpack(field)]))
  }

  function toBase64(bytes: Uint8Array): string {
    return isNode ? Buffer.from(bytes).toString('base64') : (bytes as unknown as { toBase64(): string }).toBase64()
  }

  function fromBase64(text: string): Uint8Array {
    // The copy has a buffer of exactly its own length, which the 'buffer' case hands out whole; a
    // `Buffer` may share a larger one.
    return isNode
      ? new Uint8Array(Buffer.from(text, 'base64'))
      : (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(text)
  }

  return {
    encode: (value: unknown) => JSON.stringify(pack(value)),
    decode: (text: string) => unpack(JSON.parse(text)),
  }
}

export type Wire = ReturnType<typeof createWire>
