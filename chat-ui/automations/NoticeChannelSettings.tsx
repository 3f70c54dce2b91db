/*
 * Shows which operational notices a channel gets and saves changes to them. As with the other
 * channel settings, a check against the manifest comes first, and loading starts when the inner
 * component mounts.
 */
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { notices } from '../../chat-core/automations/automations.ts'
import { noticeChannelLabel } from '../../chat-core/automations/channels.ts'
import { ServerControlList } from './ServerControl.tsx'
import { Note, Outcome, SavedList, SettingsBlock, useChannelSettings } from './SettingsBlock.tsx'
import { useManifestOf } from './useManifestOf.ts'

/** Which notices about operations reach a channel. Draws nothing for any other conversation. */
export function NoticeChannelSettings({ conversation }: { conversation: ConversationRef }) {
  // The look-up gives a label, of which only its presence is used.
  const isOne = useManifestOf(conversation, noticeChannelLabel)
  return isOne && <Settings key={conversation} conversation={conversation} />
}

function Settings({ conversation }: { conversation: ConversationRef }) {
  // No store is needed, since nothing is done here besides saving.
  const { state } = useChannelSettings(conversation, notices)
  // The list gets no `disabled`, so its controls are locked during a save alone. People without
  // access meet the forbidden text instead of the controls.
  const { busy, changed, error, save } = state
  return (
    <SettingsBlock
      title="VARSLER I DENNE KANALEN"
      state={state}
      missing={<Note>Denne samtalen er ikke en varselkanal.</Note>}
      forbidden="Denne kanalen får plattformvarsler. Innstillingene for hva den viser endres av en plattform-administrator."
    >
      {({ menu: { controls, environment_label, source_hint } }) => (
        <>
          {source_hint && <Note>{source_hint}</Note>}
          {environment_label && <Note>Denne kanalen får varsler fra {environment_label}</Note>}
          <ServerControlList controls={controls} busy={busy} onChange={save} />
          <SavedList changed={changed} />
          <Outcome error={error} />
          <Note>
            Du kan også skrive her i kanalen hva du vil endre — «ikke vis AI» eller «bare prod» — og kanalen svarer med hva
            som ble endret.
          </Note>
        </>
      )}
    </SettingsBlock>
  )
}
