import type { NoticeStore } from './notices.ts'

/** Opens an address outside the app. Answers whether that worked, and tells the person when it didn't. */
export async function openExternalLink(
  notices: NoticeStore,
  url: string,
  opener: (url: string) => unknown,
  { key = 'external-link', failed = 'Kunne ikke åpne lenken.' }: { key?: string; failed?: string } = {},
): Promise<boolean> {
  const { dismiss, show } = notices.getState()
  try {
    await opener(url)
    dismiss(key)
    return true
  } catch {
    show({ key, text: failed, tone: 'error', retrying: false })
    return false
  }
}
