import { useState } from 'react'
import type { ScreenshotMode } from '../../common/records.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { sameAccount } from '../../chat-core/chat/accountChange.ts'
import { useHost } from '../host.tsx'
import { useStores } from '../stores.tsx'
import type { ScreenshotControls } from './ScreenshotButton.tsx'
import { copiedNote, screenshotErrorText, type ScreenshotProblem } from './screenshots.ts'

type Outcome = { problem?: ScreenshotProblem; isCopied?: boolean; isAlsoCopied?: boolean }

/** Takes pictures of the screen into the tray of a conversation. Null where the machine offers none. */
export function useScreenshots(ref: ConversationRef): (ScreenshotControls & { noteCopied: () => void }) | null {
  const { attachments, chat } = useStores()
  const { captureScreen, openScreenshotSettings, screenshotCopyPref } = useHost()
  const [busy, setBusy] = useState(false)
  const [outcome, setOutcome] = useState<Outcome>({})
  if (!captureScreen) return null

  async function capture(mode: ScreenshotMode) {
    if (busy) return
    setBusy(true)
    setOutcome({})
    setOutcome(await take(mode).catch((): Outcome => ({ problem: 'failed' })))
    setBusy(false)
  }

  async function take(mode: ScreenshotMode): Promise<Outcome> {
    const isCurrent = sameAccount(chat.getState)
    const result = await captureScreen!(mode)
    if (!result.ok) return { problem: result.reason }
    if (!('bytes' in result)) return { isCopied: true }
    const { bytes, name, type, copied } = result
    // The picture belongs to the conversation in which it was asked for, whichever is open by now.
    if (isCurrent()) {
      const blob = new Blob([bytes as Uint8Array<ArrayBuffer>], { type })
      attachments.getState().stageFiles([{ blob, name, type, size: blob.size }], { conversationId: ref })
    }
    return { isAlsoCopied: copied }
  }

  return {
    onCapture: mode => void capture(mode),
    busy,
    problem: outcome.problem ? screenshotErrorText[outcome.problem] : null,
    copied: outcome.isCopied ? copiedNote : null,
    clipboardNote: outcome.isAlsoCopied === true,
    copyPref: screenshotCopyPref,
    onOpenSettings: outcome.problem === 'permission' ? openScreenshotSettings : undefined,
    onDismissProblem: () => setOutcome(({ isAlsoCopied }) => ({ isAlsoCopied })),
    noteCopied: () => setOutcome(({ isAlsoCopied }) => ({ isAlsoCopied, isCopied: true })),
  }
}
