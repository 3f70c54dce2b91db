/** One measured call: its header lets the server join its own trace, `finish` records it. */
export type Span = {
  traceparent: string
  finish(attributes?: Readonly<Record<string, string | number>>): void
}

export type SpanRecorder = {
  /** Null when this call isn't measured. */
  begin(name: string, attributes: Readonly<Record<string, string | number>>, force?: boolean): Span | null
}

/** Measures nothing. */
export const noSpans: SpanRecorder = { begin: () => null }

/** Where measured calls are sent; measuring that call too would never end. */
export const SPAN_UPLOAD_PATH = '/api/telemetry/client-spans'

/** A request path without the parts that name a person or a record, so that equal calls count together. */
export function routeTemplate(path: string): string {
  return (path || '/')
    .replace(/\?.*$/s, '')
    .split('/')
    .map(segment => {
      if (/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(segment)) return '{id}'
      if (/^\d+$/.test(segment)) return '{n}'
      return /@|%40/i.test(segment) ? '{email}' : segment
    })
    .join('/')
}
