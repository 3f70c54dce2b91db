import { createStore } from 'zustand/vanilla'
import type { ConversationRef } from '../api/types.ts'
import { onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import type { NoticeStore } from '../notices/notices.ts'
import type { AttachmentQueue } from './queue.ts'
import type { RecordingProgress, RecordScreen, ScreenRecording } from './recording.ts'

export type ScreenRecordingState = {
  /** Null while nothing is recorded. */
  progress: RecordingProgress | null
  /** Records the screen; the clip then waits in this conversation. Does nothing while another recording runs. */
  start(ref: ConversationRef, record: RecordScreen): Promise<void>
  /** Ends the recording and keeps the clip. */
  stop(): void
  cancel(): void
}

const failed = 'Skjermen kunne ikke tas opp. Prøv igjen, eller velg et annet vindu.'

/** The one recording of the screen, which goes on wherever the person is in the app. */
export function createScreenRecordingStore(
  chat: ChatStore,
  { attachments, notices }: { attachments: AttachmentQueue; notices: NoticeStore },
) {
  let running: ScreenRecording | null = null
  const store = createStore<ScreenRecordingState>()(set => ({
    progress: null,
    async start(conversationId, record) {
      if (running) return
      const recording = record(progress => running === recording && set({ progress }))
      running = recording
      const clip = await recording.clip.catch(() => 'failed' as const)
      if (running !== recording) return
      running = null
      set({ progress: null })
      if (clip === 'failed') notices.getState().show({ key: 'screen-recording', text: failed, tone: 'error', retrying: false })
      else if (clip) attachments.getState().stageFiles([clip], { conversationId })
    },
    stop: () => running?.stop(),
    cancel: () => running?.cancel(),
  }))
  onAccountChange(chat, () => {
    // The clip would have nowhere to go.
    running?.cancel()
    running = null
    store.setState({ progress: null })
  })
  return store
}
