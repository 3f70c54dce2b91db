import DOMPurify from 'dompurify'
import { safeMailHref } from '../../../chat-core/mail/html.ts'
import { cleanDeclarations, cleanStyleSheet } from './cleanStyles.ts'

export type CleanMail = {
  /** A page or a piece of one, as the mail was. */
  html: string
  /** It would ask somebody on the network for pictures, films or sounds. */
  loadsRemote: boolean
}

/**
 * Leaves of a stranger's HTML what can be looked at. No script, form, frame or comment stays, nothing that asks this app for
 * anything, and every address stands there as the engine itself reads it. Takes a while: 45 ms for 100 kB.
 */
export function cleanMail(html: string): CleanMail {
  let loadsRemote = false
  const addressOf = (address: string): string | null => {
    const media = mediaAddress(address)
    if (media?.startsWith('https:')) loadsRemote = true
    return media
  }

  const purifier = DOMPurify(window)
  // Here and not afterwards: a "<" in a style sheet would cost the mail the whole sheet.
  purifier.addHook('beforeSanitizeElements', node => {
    if (node.nodeName === 'STYLE') node.textContent = cleanStyleSheet(node.textContent ?? '', addressOf)
  })
  const root = purifier.sanitize(html, {
    WHOLE_DOCUMENT: true,
    RETURN_DOM: true,
    USE_PROFILES: { html: true },
    FORBID_TAGS: FORBIDDEN,
    FORBID_CONTENTS: ['script', 'noembed', 'noframes', 'iframe', 'object', 'svg', 'math', 'template', 'title', 'xmp', 'select', 'datalist'],
  }) as HTMLElement

  for (const element of [root, ...root.querySelectorAll<HTMLElement>('*')]) {
    for (const name of element.getAttributeNames()) {
      const value = element.getAttribute(name) ?? ''
      const kept = cleanAttribute(element, name, value, addressOf)
      if (kept === null) element.removeAttribute(name)
      else if (kept !== value) element.setAttribute(name, kept)
    }
    if (element.matches('a[href], area[href]')) {
      element.setAttribute('target', '_blank')
      element.setAttribute('rel', 'noopener noreferrer')
    }
  }
  return { html: textOf(root, html), loadsRemote }
}

const FORBIDDEN = [
  'form', 'input', 'button', 'select', 'option', 'optgroup', 'textarea', 'fieldset', 'legend', 'datalist', 'output', 'label',
  'meter', 'progress', 'dialog', 'template', 'slot', 'track', 'canvas', 'title', 'marquee', 'blink',
]

/** What can't load, send or run anything. */
const HARMLESS = new Set([
  'align', 'alt', 'bgcolor', 'border', 'cellpadding', 'cellspacing', 'class', 'clear', 'color', 'cols', 'colspan', 'controls',
  'coords', 'datetime', 'dir', 'face', 'headers', 'height', 'hidden', 'id', 'lang', 'media', 'name', 'noshade', 'nowrap', 'open',
  'reversed', 'role', 'rows', 'rowspan', 'scope', 'shape', 'size', 'span', 'start', 'summary', 'title', 'type', 'usemap',
  'valign', 'value', 'width',
])

type AddressOf = (address: string) => string | null

/** Answers null for an attribute that has to go. */
function cleanAttribute(element: HTMLElement, name: string, value: string, addressOf: AddressOf): string | null {
  switch (name) {
    case 'href':
      return element.matches('a, area') ? safeMailHref(value) : null
    case 'src':
      return element.matches('img, video, audio, source') ? addressOf(value) : null
    case 'srcset':
      // One picture is enough, and often it is the only place that names it.
      if (element.matches('img:not([src])')) {
        const source = addressOf(value.trim().split(/[\s,]/, 1)[0]!)
        if (source) element.setAttribute('src', source)
      }
      return null
    case 'poster':
    case 'background':
      return addressOf(value)
    case 'style':
      return cleanDeclarations(element.style, value, addressOf)
    default:
      // Nothing may look like a tag to whoever looks for one in the text.
      return HARMLESS.has(name) || name.startsWith('aria-') ? value.replaceAll('<', '‹') : null
  }
}

/**
 * The address of a picture, film or sound, in the form in which the engine reads it. Null for what leads to the app
 * itself: a relative address would be called with the reader's login.
 */
function mediaAddress(given: string): string | null {
  // The engine skips these wherever they stand.
  const address = given.replace(/[\t\n\r]/g, '').trim()
  if (/^data:(?:image|video|audio)\//i.test(address)) return address.replace(UNSAFE, encoded)
  const whole = /^[\\/]{2}/.test(address) ? `https:${address}` : address
  if (!/^https?:/i.test(whole)) return null
  try {
    const url = new URL(whole)
    if (url.host === location.host) return null
    // The page's own policy lets no others through.
    url.protocol = 'https:'
    return url.href.replace(UNSAFE, encoded)
  } catch {
    return null
  }
}

/** What could end an address in HTML or in a style sheet. */
const UNSAFE = /["'<>\\()\s]/g
const encoded = (found: string) =>
  found > '~' ? encodeURIComponent(found) : `%${found.charCodeAt(0).toString(16).padStart(2, '0')}`

function textOf(root: HTMLElement, original: string): string {
  if (/<html[\s>]/i.test(original)) return doctypeOf(original) + root.outerHTML
  const [head, body] = [root.querySelector('head'), root.querySelector('body')]
  // A body's colours count wherever its tag stands.
  return (head?.innerHTML ?? '') + ((body?.attributes.length ? body.outerHTML : body?.innerHTML) ?? '')
}

/** Old pages are drawn by old rules. */
function doctypeOf(html: string): string {
  const type = new DOMParser().parseFromString(html.slice(0, 2000), 'text/html').doctype
  if (!type) return ''
  const { publicId, systemId } = type
  return publicId && /^[\w\s.:/+-]*$/.test(publicId + systemId)
    ? `<!doctype html public "${publicId}" "${systemId}">`
    : '<!doctype html>'
}
