/** What an answer sets, as the text of a `Cookie` header; only the named cookies when names are given. */
export function readSetCookies(response: Response, names?: readonly string[]): string {
  return setCookieLines(response.headers)
    .map(line => (line.split(';')[0] ?? '').trim())
    .filter(pair => pair.indexOf('=') > 0 && (!names || names.includes(nameOf(pair))))
    .join('; ')
}

/** Joins two cookie texts; a cookie of the second replaces its namesake in the first. */
export function mergeCookieText(first: string, second: string): string {
  const pairs = new Map<string, string>()
  for (const pair of `${first}; ${second}`.split('; ').map(piece => piece.trim())) {
    if (pair.includes('=')) pairs.set(nameOf(pair), pair)
  }
  return [...pairs.values()].join('; ')
}

function setCookieLines(headers: Headers): string[] {
  if (typeof headers.getSetCookie === 'function') return headers.getSetCookie()
  // Joined into one header, cookies are told apart by the name that follows a comma; a date's comma has none.
  return (headers.get('set-cookie') ?? '').split(/,(?=\s*[^\s;,=]+=)/)
}

const nameOf = (pair: string) => pair.slice(0, pair.indexOf('='))
