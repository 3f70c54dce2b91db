/** Which conversations the server writes in by itself, by the lists of their company's manifest. */
import type { AppManifest, ServedChannel } from '../shell/manifest.ts'

export type AutomationChannel = { label: string; enabled: boolean }

/** The lists have bare ids and whole references. */
const channelIdOf = (conversation: string) => conversation.slice(conversation.indexOf(':') + 1)

const find = (channels: readonly ServedChannel[], conversation: string) =>
  channels.find(({ conversation_id }) => channelIdOf(conversation_id) === channelIdOf(conversation))

function automationIn(channels: readonly ServedChannel[], conversation: string, name: string): AutomationChannel | undefined {
  const channel = find(channels, conversation)
  return channel && { label: channel.label || name, enabled: channel.enabled === true }
}

/** What the notices that come there are about. Empty: none come, or their source isn't set up yet. */
export const noticeChannelLabel = ({ notice_channels }: AppManifest, conversation: string): string =>
  find(notice_channels, conversation)?.source_label ?? ''

/** Signals about customers come there. */
export const growthChannelFor = ({ growth_channels }: AppManifest, conversation: string): AutomationChannel | undefined =>
  automationIn(growth_channels, conversation, 'Kundevekst')

/** A brief comes there every morning. */
export const reportChannelFor = ({ report_channels }: AppManifest, conversation: string): AutomationChannel | undefined =>
  automationIn(report_channels, conversation, 'Morgenbrief')
