import { useState } from 'react'
import { useStore } from 'zustand'
import { formatFileSize } from '../../../chat-core/text/fileTypes.ts'
import { Icon } from '../../icons/index.ts'
import { Pressable, Spinner } from '../../kit/index.ts'
import { useStores } from '../../stores.tsx'
import type { AttachmentProps } from './AttachmentList.tsx'
import styles from './AttachmentList.module.css'
import { mediaBox } from './mediaBox.ts'
import { useAttachmentUrl } from './useAttachmentUrl.ts'
import { useSaveAttachment } from './useSaveAttachment.ts'

export function ImageAttachment({ place, attachment }: AttachmentProps) {
  const { mediaPrefs, threadOverlays } = useStores()
  const loadsAlone = useStore(mediaPrefs, state => state.autoImages)
  const [isAsked, setIsAsked] = useState(false)
  const isWanted = loadsAlone || isAsked
  const { url, failed, reload } = useAttachmentUrl(place, isWanted)
  const { save, failed: hasNotSaved, isSaving, canSave } = useSaveAttachment(place, attachment.name || 'bilde')
  const size = formatFileSize(attachment.size_bytes)
  const about = size && ` · ${size}`
  return (
    <div>
      <Pressable
        className={styles.media}
        style={mediaBox(attachment)}
        aria-label={attachment.name || 'Bilde'}
        hint={isWanted ? 'Åpne bildet' : 'Hent bildet'}
        onPress={() => (isWanted ? threadOverlays.getState().show({ kind: 'image', image: place }) : setIsAsked(true))}
      >
        {!isWanted && `Trykk for å hente bildet${about}`}
        {isWanted && failed && 'Kunne ikke hente bildet'}
        {isWanted && !failed && !url && <Spinner />}
        {isWanted && url && <img src={url} alt="" draggable={false} onError={reload} />}
      </Pressable>
      {canSave && (
        <Pressable
          className={styles.save}
          aria-label={attachment.name ? `Last ned ${attachment.name}` : 'Last ned bildet'}
          aria-busy={isSaving}
          onPress={save}
        >
          <Icon name="download" size={13} />
          {hasNotSaved ? 'Kunne ikke hente bildet' : `Last ned${about}`}
        </Pressable>
      )}
    </div>
  )
}
