/*
 * Shows and edits which customer signals a channel gets. The outer component decides whether the
 * conversation qualifies, and the inner one loads the settings and hands their state to the shared
 * block. From there a channel without settings is offered a button to switch them on, while one
 * that has them gets the preview, the wish block and the controls. Changes arrive by two ways,
 * through save from the controls and through adopt from the wish block.
 */
import type { GrowthPreview, GrowthSetup } from '../../chat-core/api/automations.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { growth, switchOnGrowth } from '../../chat-core/automations/automations.ts'
import { growthChannelFor } from '../../chat-core/automations/channels.ts'
import { growthReachText, growthRunText, revisionText } from '../../chat-core/automations/texts.ts'
import { Column, PillButton, Text } from '../kit/index.ts'
import styles from './automations.module.css'
import { GrowthAskBlock } from './GrowthAskBlock.tsx'
import { ServerControlList } from './ServerControl.tsx'
import { Note, Outcome, readOnlyNote, SavedList, SettingsBlock, useChannelSettings } from './SettingsBlock.tsx'
import { useManifestOf } from './useManifestOf.ts'

/** Which signals about customers reach a channel. Draws nothing for any other conversation, unless `always` is set. */
export function GrowthSettings({ conversation, always }: { conversation: ConversationRef; always?: boolean }) {
  // False as long as the manifest isn't there, so the settings may appear a moment after the first
  // render. With `always` they don't wait for it.
  const isOne = useManifestOf(conversation, growthChannelFor)
  // The key mounts the settings anew for another conversation, so half-typed values from one
  // channel can't end up in the next.
  return (isOne || always) && <Settings key={conversation} conversation={conversation} />
}

function Settings({ conversation }: { conversation: ConversationRef }) {
  const { state, store } = useChannelSettings(conversation, growth)
  // The wish block saves through its own store, so adopt is how this one learns of a change it
  // didn't make.
  const { adopt, busy, changed, error, info, preview, save } = state
  return (
    <SettingsBlock
      title="KUNDEVEKST I DENNE KANALEN"
      state={state}
      missing={
        <>
          <Note>
            Denne kanalen bruker standardinnstillingene. Slå på egne, så kan du velge signaler, terskler og levering — og se
            hva det ville gjort med dagens signaler.
          </Note>
          <PillButton
            label={busy ? 'Slår på …' : 'Slå på egne innstillinger'}
            accessibilityLabel="Slå på egne varselinnstillinger"
            className={styles.single}
            disabled={busy !== ''}
            onPress={() => void switchOnGrowth(store, conversation)}
          />
        </>
      }
    >
      {setup => (
        <>
          <GrowthPreviewSummary preview={preview} state={setup.state} />
          {setup.can_change ? (
            <GrowthAskBlock conversation={conversation} revision={setup.revision} onApplied={adopt} />
          ) : (
            <Note>{readOnlyNote}</Note>
          )}
          <ServerControlList
            grouped
            controls={setup.menu.controls}
            busy={busy}
            disabled={!setup.can_change}
            onChange={save}
          />
          <SavedList changed={changed} />
          <Outcome info={info} error={error} />
          <Note>{revisionText('Versjon', setup)}</Note>
        </>
      )}
    </SettingsBlock>
  )
}

/** How many of today's signals the settings let through, and what the last delivery brought. */
function GrowthPreviewSummary({ preview, state }: { preview: GrowthPreview | null; state: GrowthSetup['state'] }) {
  // Judged apart from the preview, as either can be there without the other.
  const lastRun = growthRunText(state)
  // With neither there is nothing to sum up, and an empty column would still take its place among
  // the settings.
  if (!preview && !lastRun) return null
  return (
    <Column gap={2}>
      {preview && (
        <div role="status">
          <Text as="div" size="pageTitle">{preview.current} av {preview.total}</Text>
          <p>{growthReachText(preview)}</p>
          {preview.churn_suppressed && <Note>Volumhalvdelen er av i dag: {preview.churn_reason}</Note>}
        </div>
      )}
      {lastRun && <Note>{lastRun}</Note>}
    </Column>
  )
}
