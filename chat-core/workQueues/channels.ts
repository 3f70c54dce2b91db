import type { CaseChannel } from '../api/cases.ts'

export type WorkChannel = 'personal' | CaseChannel | 'ai-watch'

/** The tabs of "Arbeid", in this order. */
export const workChannels: readonly { key: WorkChannel; label: string }[] = [
  { key: 'personal', label: 'Egen e-post' },
  { key: 'shared', label: 'Fellespostkasser' },
  { key: 'mine', label: 'Mine saker' },
  { key: 'credit', label: 'Kreditt' },
  { key: 'webchat', label: 'Nettchat' },
  { key: 'tickets', label: 'HubSpot-tickets' },
  { key: 'ai-watch', label: 'AI-vakt' },
]

const queues: Readonly<Record<CaseChannel, string>> = {
  shared: 'channel_email',
  mine: 'my_queue',
  credit: 'credit',
  webchat: 'channel_chat',
  tickets: 'channel_hubspot',
}

/** Where a channel, or one of its cases, goes on in the browser. */
export function customerServiceWebLink(baseUrl: string, company: string, channel: CaseChannel, caseId?: string): string {
  const url = new URL('/kundeservice', baseUrl)
  url.searchParams.set('client', company)
  url.searchParams.set('scope', `company:${company}`)
  url.searchParams.set('queue', queues[channel])
  if (caseId) url.searchParams.set('ticket', caseId)
  return url.href
}
