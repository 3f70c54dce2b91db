/** What identifies a signed-in account everywhere: its cookie jar, its key file, its `X-Zelto-Account` header. */
export function accountId(account: { baseUrl: string; me: string }): string {
  return `${account.baseUrl.replace(/\/$/, '')}|${account.me.toLowerCase()}`
}
