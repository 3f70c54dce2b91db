/** How often the screens ask beside the event stream, in milliseconds. */
export const inboxPollInterval = 15_000

export const threadPollInterval = (isLive: boolean) => (isLive ? 30_000 : 5000)
