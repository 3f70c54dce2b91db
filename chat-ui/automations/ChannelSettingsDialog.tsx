/*
 * Shows the settings of one channel in a sheet, with title, label and content all chosen from the
 * screen it was opened for. Both forms load and save for themselves, so the dialog holds no state
 * and only passes on the conversation and the way to close.
 */
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { DialogBody, ScrollArea, Sheet } from '../kit/index.ts'
import styles from './automations.module.css'
import { GrowthSettings } from './GrowthSettings.tsx'
import { MorningBriefSettings } from './MorningBriefSettings.tsx'

/** What a channel reports by itself, opened from a card or from the conversation's menu. */
export function ChannelSettingsDialog({ conversation, screen, onClose }: OverlayProps<'channelSettings'>) {
  // Any screen other than 'client-growth' gets the morning brief.
  const isGrowth = screen === 'client-growth'
  return (
    <Sheet
      dialog
      role="dialog"
      title={isGrowth ? 'Varselinnstillinger' : 'Rapportinnstillinger'}
      accessibilityLabel={isGrowth ? 'Varselinnstillinger — Kundevekst' : 'Rapportinnstillinger — morgenbrief'}
      onClose={onClose}
    >
      <ScrollArea className={styles.scroller}>
        <DialogBody>
          {isGrowth ? (
            <GrowthSettings conversation={conversation} always />
          ) : (
            <MorningBriefSettings conversation={conversation} />
          )}
        </DialogBody>
      </ScrollArea>
    </Sheet>
  )
}
