/** What identifies a signed-in account everywhere: its cookie jar, its key file, its `X-Zelto-Account` header. */
export function accountId(account: { baseUrl: string; me: string }): string {
  return `${account.baseUrl.replace(/\/$/, '')}|${account.me.toLowerCase()}`
}

/** The sign-in server's session cookies, as it names them on plain and on secure origins. */
export const authCookieNames: readonly string[] = [
  'authjs.session-token',
  '__Secure-authjs.session-token',
  'next-auth.session-token',
  '__Secure-next-auth.session-token',
]
