import type { ConversationRef } from '../../chat-core/api/types.ts'
import { useHost } from '../host.tsx'
import { Sheet, SheetItem } from '../kit/index.ts'
import { usePickFiles } from '../pickFiles.ts'
import { useDrive, useStores } from '../stores.tsx'

/** What can be sent besides a text. Files wait above the composer until it is sent. */
export function AttachMenu({ conversation: ref, onClose }: { conversation: ConversationRef; onClose: () => void }) {
  const { attachments, screenRecording, threadOverlays } = useStores()
  const { findPlace, recordScreen } = useHost()
  const hasFiles = useDrive(state => state.supported === true)
  const pickFiles = usePickFiles()
  const attach = (accept?: string) => async () => {
    onClose()
    const files = await pickFiles(accept)
    if (files.length > 0) attachments.getState().stageFiles(files, { conversationId: ref })
  }
  return (
    <Sheet dialog role="menu" title="Legg ved" onClose={onClose}>
      <SheetItem
        icon="image"
        label="Galleri"
        hint="Bilder og video — flere om gangen"
        onPress={attach('image/*,video/*')}
      />
      <SheetItem icon="file" label="Fil" hint="Dokument fra enheten" onPress={attach()} />
      {recordScreen && (
        <SheetItem
          icon="record"
          label="Skjermopptak"
          hint="Ta opp skjermen og send klippet"
          onPress={() => {
            onClose()
            void screenRecording.getState().start(ref, recordScreen)
          }}
        />
      )}
      {hasFiles && (
        <SheetItem
          icon="drive"
          label="Zelto Drive"
          hint="Send en referanse til et dokument i Zelto Drive"
          onPress={() => threadOverlays.getState().show({ kind: 'document' })}
        />
      )}
      {findPlace && (
        <SheetItem
          icon="place"
          label="Lokasjon"
          hint="Der du er nå"
          onPress={() => threadOverlays.getState().show({ kind: 'place' })}
        />
      )}
      <SheetItem
        icon="person"
        label="Kontakt"
        hint="Del en kollega sitt kort"
        onPress={() => threadOverlays.getState().show({ kind: 'contact' })}
      />
    </Sheet>
  )
}
