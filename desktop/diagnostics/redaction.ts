/** Keeps out of the log whatever could identify a person or open a session. */

const REDACTED = '$1[redacted]'

const SECRETS: [RegExp, string][] = [
  // Query values: t, n, s, token, code, and longer names such as access_token, which media servers put in addresses.
  [/((?:^|[?&#\s])(?:t|n|s|code|token|[\w-]*[_-]token)=)[^&\s"'>]*/gi, REDACTED],
  [/(sig(?:nature)?=)[^&\s"'>]*/gi, REDACTED],
  [/((?:authjs|next-auth)\.[\w.-]+=)[^;\s]*/gi, REDACTED],
  [/(cookie[^\s:=;]*\s*[:=]\s*)[^\r\n]*/gi, REDACTED],
  [/(bearer\s+)[\w.~+/=-]+/gi, REDACTED],
  // The lookbehind keeps a long run of letters from being tried again from each of them.
  // Paths have addresses in their encoded spelling.
  [/(?<![\w.+%-])[\w.+%-]+(?:@|%40)[\w-]+(?:\.[\w-]+)+/g, '[e-post]'],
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
  const path = url.pathname.split('/')
  for (let at = 1; at < path.length; at++) {
    if (path[at] && MASKED_AFTER.includes(path[at - 1] ?? '')) path[at] = '[code]'
  }
  const query = [...url.searchParams]
    .map(([key, value]) => `${key}=${SHOWN_PARAMETERS.includes(key) ? value : '[redacted]'}`)
    .join('&')
  return `${method} ${redact(path.join('/') + (query && `?${query}`))}`
}
