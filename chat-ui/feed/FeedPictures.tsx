/*
 * Shows the pictures of a post in the viewer, beginning with the one that was pressed. The index
 * is the only state here; the viewer's own steps and a swipe on the picture both change it through
 * the same function. The address to draw comes from useFeedFileUrl, while opening in the browser
 * resolves one at the press.
 */
import { useState } from 'react'
import { altText } from '../../chat-core/feed/attachments.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { IconButton } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { LargePicture, PictureViewer } from '../pictures/PictureViewer.tsx'
import { useStores } from '../stores.tsx'
import { useFeedFileUrl } from './FeedAttachments.tsx'

/** The pictures of a post, one at a time, above the whole window. */
export function FeedPictures({ pictures, index, onClose }: OverlayProps<'pictures'>) {
  const { feedAttachments } = useStores()
  const openLink = useOpenLink()
  const [shown, setShown] = useState(index)
  // If there is no picture at the kept index, the first is shown: index 3 in a list of 2 gives 0.
  // The list must hold at least one.
  const at = pictures[shown] ? shown : 0
  const picture = pictures[at]!
  const step = (by: number) => {
    // There is no wrapping round: a step of -1 from the first, or 1 from the last, finds no
    // picture and changes nothing.
    if (pictures[at + by]) setShown(at + by)
  }
  const open = () =>
    void feedAttachments
      .resolve(picture)
      .then(url => openLink(url))
      // The picture itself tells when it can't be had.
      .catch(() => undefined)
  return (
    <PictureViewer
      title={picture.name ?? 'Bilde'}
      about={pictures.length > 1 ? `${at + 1} av ${pictures.length}` : undefined}
      tools={<IconButton icon="external" label="Åpne i nettleseren" size={40} onPress={open} />}
      caption={altText(picture)}
      at={at}
      count={pictures.length}
      onStep={step}
      onClose={onClose}
    >
      <Picture key={picture.attachment_id} picture={picture} onSwipe={step} />
    </PictureViewer>
  )
}

function Picture({ picture, onSwipe }: {
  picture: OverlayProps<'pictures'>['pictures'][number]
  onSwipe: (step: number) => void
}) {
  // Wanted is left at its default of true, since the one picture drawn here is in view at once.
  const { url, failed, reload } = useFeedFileUrl(picture)
  return <LargePicture {...{ url, failed, onSwipe }} name={altText(picture) || (picture.name ?? 'Bilde')} onError={reload} />
}
