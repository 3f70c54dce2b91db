import { ENVIRONMENTS, STAGE_ALIAS } from '../../common/settings.ts'

/** What messages show of a page that they link to. */
export type Preview = { title: string; description?: string; image_url?: string; site_name?: string }

type WebPage = { path: string; heading: string; about?: (url: URL) => Preview | null; sentence?: string }

const ORIGINS: readonly string[] = [...Object.values(ENVIRONMENTS), STAGE_ALIAS]

export type WebPages = ReturnType<typeof createWebPages>

/** The workspace on the web, as far as the app leads there: each page is a heading, so that no link ends nowhere. */
export function createWebPages() {
  const pages: WebPage[] = []
  const find = (path: string) => pages.find(page => path === page.path || path.startsWith(`${page.path}/`))
  return {
    /**
     * `about` tells what a link to the page is about, or null when there is nothing behind it; `sentence` tells the visitor
     * what people do there.
     */
    add: (path: string, heading: string, about?: WebPage['about'], sentence?: string) =>
      void pages.push({ path, heading, about, sentence }),
    find,
    /** For the first link in a message's text. */
    previewOf(text: string): (Preview & { url: string }) | null {
      const link = /https:\/\/[^\s<>]+/.exec(text)?.[0].replace(/[.,;:!?)\]]+$/, '')
      if (!link || !URL.canParse(link)) return null
      const url = new URL(link)
      const preview = ORIGINS.includes(url.origin) ? find(url.pathname)?.about?.(url) : null
      return preview ? { url: link, ...preview } : null
    },
  }
}
