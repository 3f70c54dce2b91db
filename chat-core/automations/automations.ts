/** The three kinds of channels that report by themselves. */
import {
  getGrowthSettings, getNoticeSettings, getReportSettings, enableGrowth, previewGrowth, previewReport, runReport,
  saveGrowthSettings, saveNoticeSettings, saveReportSettings, type GrowthPreview, type GrowthSetup,
  type MorningBriefReport, type NoticeChannel,
} from '../api/automations.ts'
import { errorText } from '../api/errorText.ts'
import type { ConversationRef } from '../api/types.ts'
import type { Automation, ChannelSettingsStore } from './channelSettings.ts'
import { changeFailureText } from './failures.ts'
import { reportRunText } from './texts.ts'

export const notices: Automation<NoticeChannel, never> = {
  load: getNoticeSettings,
  save: saveNoticeSettings,
  failureText: error => errorText(error, 'Endringen ble ikke lagret.'),
}

export const growth: Automation<GrowthSetup, GrowthPreview> = {
  load: getGrowthSettings,
  save: (client, ref, patch, { revision }) => saveGrowthSettings(client, ref, patch, revision),
  failureText: error => changeFailureText(error, 'endringer'),
  isShared: true,
  preview: previewGrowth,
}

/** A brief is only made when somebody asks for it. */
export const morningBrief: Automation<MorningBriefReport, string> = {
  load: getReportSettings,
  save: (client, ref, patch, { revision }) => saveReportSettings(client, ref, patch, revision),
  failureText: error => changeFailureText(error, 'kjøringer'),
  isShared: true,
}

/** Gives the channel settings of its own. */
export const switchOnGrowth = (store: ChannelSettingsStore<GrowthSetup, GrowthPreview>, ref: ConversationRef) =>
  store.getState().act('enable', async client => ({ settings: await enableGrowth(client, ref) }))

type BriefStore = ChannelSettingsStore<MorningBriefReport, string>

export const previewBrief = (store: BriefStore, ref: ConversationRef) =>
  store.getState().act('preview', async client => {
    const { body, would_post } = await previewReport(client, ref)
    return {
      preview: body,
      info: would_post ? '' : 'En rolig dag — med dagens innstillinger ville ingen melding gått ut.',
    }
  })

export const postBrief = (store: BriefStore, ref: ConversationRef) =>
  store.getState().act('run', async client => {
    const { report, run } = await runReport(client, ref)
    return { settings: report, info: reportRunText(run) }
  })
