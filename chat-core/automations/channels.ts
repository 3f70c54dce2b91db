/** Which conversations the server writes in by itself, by the lists of the company's manifest. */
import type { AppManifest, ServedChannel } from '../shell/manifest.ts'

export type AutomationChannel = { label: string; enabled: boolean }

/** The lists have bare ids and whole references. */
export const channelIdOf = (conversation: string) => conversation.slice(conversation.indexOf(':') + 1)

const find = (channels: readonly ServedChannel[], conversation: string) =>
  channels.find(({ conversation_id }) => channelIdOf(conversation_id) === channelIdOf(conversation))

/** Where the notices of a channel come from; '' for any other conversation. */
export const noticeChannelLabel = ({ notice_channels }: AppManifest, conversation: string): string =>
  find(notice_channels, conversation)?.source_label ?? ''

export const growthChannelFor = ({ growth_channels }: AppManifest, conversation: string): AutomationChannel | null =>
  automation(find(growth_channels, conversation), 'Kundevekst')

export const reportChannelFor = ({ report_channels }: AppManifest, conversation: string): AutomationChannel | null =>
  automation(find(report_channels, conversation), 'Morgenbrief')

const automation = (channel: ServedChannel | undefined, label: string): AutomationChannel | null =>
  channel ? { label: channel.label || label, enabled: channel.enabled === true } : null
