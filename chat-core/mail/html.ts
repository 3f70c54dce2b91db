/** The document of a frame that shows somebody's HTML. What goes in has been cleaned before. */

/** Takes effect before the mail's own styles, so these win. */
export function mailFrameStyle(fontFamily: string): string {
  return `<style>
:root { color-scheme: light }
html, body { margin: 0; background: #fff; color: #152022 }
html { overflow: auto hidden; scrollbar-width: thin }
body { padding: 2px; font: 15px/1.5 ${fontFamily} }
img, video { max-width: 100%; height: auto }
table { max-width: 100% }
a { color: #3176b4 }
</style>`
}

/** Puts what belongs into the head there, and makes a whole page of a piece of one. */
export function wrapMailHtml(html: string, head: string): string {
  const text = html.trim()
  if (!text) return ''
  const page = /<html[\s>]/i.test(text) && /<html(?:\s[^>]*)?>/i.exec(text)
  if (!page) {
    return '<!doctype html><html><head><meta charset="utf-8">'
      + `<meta name="viewport" content="width=device-width, initial-scale=1">${head}</head><body>${text}</body></html>`
  }
  const place = /<head(?:\s[^>]*)?>/i.exec(text)
  if (place) return insertAt(text, place.index + place[0].length, head)
  return insertAt(text, page.index + page[0].length, `<head>${head}</head>`)
}

const insertAt = (text: string, at: number, more: string) => text.slice(0, at) + more + text.slice(at)

/** Whether the text, as it was sent, names something on the network that it would load. */
export function hasRemoteMailContent(html: string): boolean {
  // With single blanks: on a long run of them, the pattern would try every way to share them out.
  return /(?:src|background|url\() ?=? ?["'(]? ?(?:https?:)?\/\//i.test(html.replace(/\s+/g, ' '))
}

/** Nothing is fetched from anywhere. */
export const mailContentPolicyMeta = `<meta http-equiv="Content-Security-Policy" content="default-src 'none'; `
  + `img-src data: blob:; style-src 'unsafe-inline'; font-src data:; media-src data: blob:; form-action 'none';">`

const LINK_SCHEMES = new Set(['http:', 'https:', 'mailto:', 'tel:'])

/** The whole address of a link, or null for one that leads nowhere or could do harm. */
export function safeMailHref(href: string): string | null {
  const text = href.trim()
  try {
    const url = new URL(text.startsWith('//') ? `https:${text}` : text)
    return LINK_SCHEMES.has(url.protocol) ? url.href : null
  } catch {
    return null
  }
}
