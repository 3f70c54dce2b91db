/** Keeps out of the log whatever could identify a person or open a session. */

type Replace = (found: string, start: string, sign?: string) => string

const hide: Replace = (_found, start) => `${start}[redacted]`
/** For names that may have no value: they are found all the same, or a long run of them would be tried from each. */
const hideAfterSign: Replace = (found, start, sign) => (sign ? `${start}${sign}[redacted]` : found)

const SECRETS: [RegExp, Replace][] = [
  // Query values: t, n, s, token, code, and longer names such as access_token, which media servers put in addresses.
  [/((?:^|[?&#\s])(?:t|n|s|code|token|[\w-]*[_-]token)=)[^&\s"'>]*/gi, hide],
  [/(sig(?:nature)?=)[^&\s"'>]*/gi, hide],
  [/((?:authjs|next-auth)\.[\w.-]+)(?:(=)[^;\s]*)?/gi, hideAfterSign],
  [/(cookie[^\s:=;]*)(?:(\s*[:=]\s*)[^\r\n]*)?/gi, hideAfterSign],
  [/(bearer\s+)[\w.~+/=-]+/gi, hide],
  // The lookbehind keeps a long run of letters from being tried again from each of them.
  // Paths have addresses in their encoded spelling.
  [/(?<![\w.+%-])[\w.+%-]+(?:@|%40)[\w-]+(?:\.[\w-]+)+/g, () => '[e-post]'],
]

export function redact(value: unknown): string {
  return SECRETS.reduce((text, [secret, shown]) => text.replace(secret, shown), value == null ? '' : String(value))
}

/** Path segments whose next one is a code that lets somebody in, or names somebody. */
const MASKED_AFTER = ['calls', 'rooms', 'public', 'guests', 'invite', 'invites', 'avatar']
const SHOWN_PARAMETERS = [
  'company', 'client', 'limit', 'before_seq', 'after_seq', 'since', 'include_archived', 'conversation_id', 'state',
  'across', 'folder', 'direction', 'kind', 'seq', 'page',
]

/** A request as the log shows it: method and path, without host, codes or the values of unknown parameters. */
export function requestLabel(method: string, address: string): string {
  let url: URL
  try {
    url = new URL(address)
  } catch {
    return `${method} ${redact(address)}`
  }
  return `${method} ${redact(masked(url))}`
}

/** A text with every address in it masked like a request, under its host. */
export function maskAddresses(text: string): string {
  return text.replace(/\b[a-z][a-z\d+.-]*:\/\/[^\s"'<>()]+/gi, address => {
    if (!URL.canParse(address)) return address
    const url = new URL(address)
    return `${url.protocol}//${url.host}${masked(url)}`
  })
}

/** Path and query, without codes and the values of unknown parameters. */
function masked({ pathname, searchParams }: URL): string {
  const path = pathname.split('/')
  for (let at = 1; at < path.length; at++) {
    if (path[at] && MASKED_AFTER.includes(path[at - 1] ?? '')) path[at] = '[code]'
  }
  const query = [...searchParams]
    .map(([key, value]) => `${key}=${SHOWN_PARAMETERS.includes(key) ? value : '[redacted]'}`)
    .join('&')
  return path.join('/') + (query && `?${query}`)
}
