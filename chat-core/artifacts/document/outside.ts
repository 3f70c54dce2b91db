/** What a page may load from outside: nothing, but for scripts, styles, pictures and fonts from the hosts that it names. */
import { checkList, checkText, fail, isWebLink, parseUrl } from './fields.ts'

export type OutsideResource = { kind: 'script' | 'stilark' | 'modul'; host: string }

/** The policy that every page carries. */
export function artifactCsp(scriptHosts: readonly string[] = []): string {
  const hosts = scriptHosts.map(host => ` ${host}`).join('')
  return [
    "default-src 'none'",
    `script-src 'unsafe-inline'${hosts}`,
    `style-src 'unsafe-inline'${hosts}`,
    `img-src data: blob:${hosts}`,
    `font-src data:${hosts}`,
    'media-src data: blob:',
    "connect-src 'none'",
    "worker-src 'none'",
    "frame-src 'none'",
    "object-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')
}

/** The origins, such as "https://cdn.example.no". */
export function normalizeScriptHosts(value: unknown): string[] {
  return checkList(value, 5, 'script_hosts: maksimalt fem verter.').map(entry => {
    const text = checkText(entry, 'script_hosts', 200, true).trim()
    const address = text.includes('://') ? text : `https://${text}`
    // A semicolon or comma in a host name would begin a directive of its own in the policy.
    if (!isWebLink(address) || new URL(address).protocol !== 'https:' || /[;,]/.test(new URL(address).host)) {
      fail('script_hosts: bruk https-verter, én per oppføring.')
    }
    const { origin, pathname, search, hash } = new URL(address)
    if (pathname !== '/' || search || hash) fail('script_hosts: bare vertsnavnet, ingen sti.')
    return checkText(origin, 'script_hosts', 200)
  })
}

const TAG = /<(script|link)(?=[\s/])([^>]*)/gi
const SOURCE = /(?<=[\s"'/])src\s*=\s*["']?(https?:\/\/[^\s"']+)/i
const TARGET = /(?<=[\s"'/])href\s*=\s*["']?(https?:\/\/[^\s"']+)/i
const IS_STYLE_SHEET = /(?<=[\s"'/])rel\s*=\s*(?:["'][^"']*)?\bstylesheet\b/i
const STYLE_IMPORT = /@import\s*(?:url\(\s*)?["']?(https?:\/\/[^\s"');]+)/gi
// Markup or an assignment ends it too: "import" is also a Norwegian word, and a link may follow it.
const STATEMENT_PART = /(?<![\w@])import\s|[;<=]|["'](https?:\/\/[^\s"']+)/gi

/**
 * Scripts, style sheets and modules that markup loads from other hosts, each once. These would be blocked, and the page
 * stay empty. Markup comes from anybody, so each pattern reads it once from front to back, whatever it holds.
 */
export function outsideResources(markup: string): OutsideResource[] {
  const tags = [...markup.matchAll(TAG)].map(([, tag, attributes]) => ({ tag: tag!.toLowerCase(), attributes: attributes! }))
  const scripts = tags.filter(({ tag }) => tag === 'script').map(({ attributes }) => SOURCE.exec(attributes)?.[1])
  const sheets = tags
    .filter(({ tag, attributes }) => tag === 'link' && IS_STYLE_SHEET.test(attributes))
    .map(({ attributes }) => TARGET.exec(attributes)?.[1])
  const imports = [...markup.matchAll(STYLE_IMPORT)].map(match => match[1])
  const found = [
    ...scripts.map(url => ({ kind: 'script' as const, url })),
    ...[...sheets, ...imports].map(url => ({ kind: 'stilark' as const, url })),
    ...importedModules(markup).map(url => ({ kind: 'modul' as const, url })),
  ]
  const resources = new Map<string, OutsideResource>()
  for (const { kind, url } of found) {
    const host = url && parseUrl(url)?.host
    if (host) resources.set(`${kind} ${host}`, { kind, host })
  }
  return [...resources.values()]
}

/** The first address in quotes between each `import` and the end of its statement. */
function importedModules(markup: string): string[] {
  const addresses: string[] = []
  let inImport = false
  for (const [part, address] of markup.matchAll(STATEMENT_PART)) {
    if (address && inImport) addresses.push(address)
    inImport = part.length > 1 && !address
  }
  return addresses
}

/** `label` names the part of the page that the markup is for. */
export function checkOutsideResources(markup: string, scriptHosts: readonly string[], label: string): void {
  const known = new Set(scriptHosts.map(host => new URL(host).host))
  const unknown = outsideResources(markup).filter(({ host }) => !known.has(host))
  if (unknown.length === 0) return
  const list = unknown.map(({ kind, host }) => `${kind} fra ${host}`).join(', ')
  fail(
    `${label} laster ${list} utenfra, og artifact-policyen blokkerer det — siden ville blitt tom. `
    + 'Legg ressursen inn i siden, eller oppgi verten i script_hosts.',
  )
}
