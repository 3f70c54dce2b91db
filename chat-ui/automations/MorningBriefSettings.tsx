/*
 * Shows when the morning brief of a channel runs and what it covers, and lets people change it,
 * preview it or post it. The outer component checks that the conversation is a report channel
 * before the inner one loads anything. Saving, previewing and posting share one busy value in the
 * store, so while one is under way the controls and both buttons wait. The preview is open to all
 * who can read the settings, but posting needs can_change.
 */
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { morningBrief, postBrief, previewBrief } from '../../chat-core/automations/automations.ts'
import { reportChannelFor } from '../../chat-core/automations/channels.ts'
import {
  reportCoverageText, reportNextRunText, reportRunStatusText, revisionText,
} from '../../chat-core/automations/texts.ts'
import { Column, SheetItem, Text } from '../kit/index.ts'
import styles from './automations.module.css'
import { ServerControlList } from './ServerControl.tsx'
import { Note, Outcome, readOnlyNote, SavedList, SettingsBlock, useChannelSettings } from './SettingsBlock.tsx'
import { useManifestOf } from './useManifestOf.ts'

/** What the brief of a channel covers and when it comes. Draws nothing for any other conversation. */
export function MorningBriefSettings({ conversation }: { conversation: ConversationRef }) {
  // Only whether something was found matters here; the settings themselves are fetched by the
  // inner component.
  const isOne = useManifestOf(conversation, reportChannelFor)
  // A new conversation means a new mount, so a preview or a typed number from the last one is
  // gone.
  return isOne && <Settings key={conversation} conversation={conversation} />
}

/** It comes below what was pressed. */
const showWhole = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' })

function Settings({ conversation }: { conversation: ConversationRef }) {
  // The store goes along with the state because previewBrief and postBrief work on it directly,
  // and their outcome comes back through the same state.
  const { state, store } = useChannelSettings(conversation, morningBrief)
  // A preview that appears is scrolled into view by showWhole. That function stands outside the
  // component so that it stays the same between renders; as an inline ref it would be called again
  // at each one and pull the page back.
  const { busy, changed, error, info, preview, save } = state
  return (
    <SettingsBlock
      title="MORGENBRIEF I DENNE KANALEN"
      state={state}
      missing={<Note>Denne samtalen har ingen rapportinnstillinger.</Note>}
    >
      {report => (
        <>
          <Column gap={2}>
            <p>{reportRunStatusText(report)}</p>
            <p>{reportNextRunText(report)}</p>
            <Note>{reportCoverageText(report.coverage)}</Note>
            <Note>{revisionText('Innstillinger, versjon', report)}</Note>
          </Column>
          {!report.can_change && <Note>{readOnlyNote}</Note>}
          <ServerControlList controls={report.menu.controls} busy={busy} disabled={!report.can_change} onChange={save} />
          <SavedList changed={changed} />
          <div>
            <SheetItem
              icon="👁"
              label="Forhåndsvis rapporten"
              hint="Bygger dagens brief med disse innstillingene. Poster ingenting."
              showsHint
              value={busy === 'preview' ? 'Vent …' : undefined}
              disabled={busy !== ''}
              onPress={() => void previewBrief(store, conversation)}
            />
            {report.can_change && (
              <SheetItem
                icon="▶"
                label="Kjør nå"
                hint="Poster dagens brief i kanalen — én gang per dag."
                showsHint
                value={busy === 'run' ? 'Vent …' : undefined}
                disabled={busy !== ''}
                onPress={() => void postBrief(store, conversation)}
              />
            )}
          </div>
          <Outcome info={info} error={error} />
          {preview && (
            <Column ref={showWhole} gap="sm">
              <Text as="h4" size="label" tone="faint">FORHÅNDSVISNING</Text>
              <div className={styles.body}>{preview}</div>
            </Column>
          )}
        </>
      )}
    </SettingsBlock>
  )
}
