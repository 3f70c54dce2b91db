/** Which conversations the server writes in by itself, by the lists of their company's manifest. */
import type { AppManifest, ServedChannel } from '../shell/manifest.ts'

/** The lists have bare ids and whole references. */
const channelIdOf = (conversation: string) => conversation.slice(conversation.indexOf(':') + 1)

const find = (channels: readonly ServedChannel[], conversation: string) =>
  channels.find(({ conversation_id }) => channelIdOf(conversation_id) === channelIdOf(conversation))

/** Notices about operations come there. One that names no source isn't set up yet. */
export const isNoticeChannel = ({ notice_channels }: AppManifest, conversation: string): boolean =>
  Boolean(find(notice_channels, conversation)?.source_label)

/** Signals about customers come there. */
export const isGrowthChannel = ({ growth_channels }: AppManifest, conversation: string): boolean =>
  find(growth_channels, conversation) !== undefined

/** A brief comes there every morning. */
export const isReportChannel = ({ report_channels }: AppManifest, conversation: string): boolean =>
  find(report_channels, conversation) !== undefined
