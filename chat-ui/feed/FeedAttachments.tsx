/*
 * Draws what is attached to a post: pictures as a gallery of tiles, other files as rows below it.
 * Each attachment first gets the company of the post put on it, because an address is asked for
 * with both the attachment id and the company. A tile takes its address from useFeedFileUrl once
 * the gallery is near the view, while a row asks for one when pressed. Pressing a tile hands the
 * full list of pictures to the shell, with the index of the pressed one.
 */
import { useEffect, useMemo, useRef, useState, type RefObject } from 'react'
import type { FeedAttachment } from '../../chat-core/api/feed.ts'
import { altText, extensionBadge, isImageAttachment, type FeedFile } from '../../chat-core/feed/attachments.ts'
import { formatFileSize } from '../../chat-core/text/fileTypes.ts'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, Spinner, Text } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useSignedUrl } from '../pictures/useSignedUrl.ts'
import { useStores } from '../stores.tsx'
import styles from './feed.module.css'

export function FeedAttachments({ company, attachments }: {
  company: string
  attachments: readonly FeedAttachment[]
}) {
  if (attachments.length === 0) return null
  const files = attachments.map(attachment => ({ ...attachment, company }))
  const pictures = files.filter(isImageAttachment)
  return (
    <>
      {pictures.length > 0 && <PictureGallery pictures={pictures} />}
      {files.filter(file => !isImageAttachment(file)).map(file => <FeedFileRow key={file.attachment_id} file={file} />)}
    </>
  )
}

const MOST_PICTURES = 4

function PictureGallery({ pictures }: { pictures: readonly FeedFile[] }) {
  const { shell } = useStores()
  const gallery = useRef<HTMLDivElement>(null)
  // One observer serves the whole gallery, so its tiles start to load together.
  const isNear = useNear(gallery)
  // The slice starts at the first picture, so an index in it is also valid in the full list that
  // the viewer gets.
  const drawn = pictures.slice(0, MOST_PICTURES)
  // With 6 pictures, 4 are drawn and the last tile carries "+2"; with 4 or fewer this is 0 and no
  // tile is veiled.
  const more = pictures.length - drawn.length
  return (
    <div ref={gallery} className={classes(styles.gallery, styles[`of${drawn.length}`])}>
      {drawn.map((picture, index) => (
        <PictureTile
          key={picture.attachment_id}
          picture={picture}
          isNear={isNear}
          isLone={drawn.length === 1}
          overlay={more > 0 && index === drawn.length - 1 ? `+${more}` : ''}
          onPress={() => shell.getState().show({ kind: 'pictures', pictures, index })}
        />
      ))}
    </div>
  )
}

function PictureTile({ picture, isNear, isLone, overlay, onPress }: {
  picture: FeedFile
  isNear: boolean
  isLone: boolean
  overlay: string
  onPress: () => void
}) {
  const { url, failed, reload } = useFeedFileUrl(picture, isNear)
  // Stays undefined until a lone picture has loaded: 1600 by 900 then gives about 1.78. Tiles that
  // share the gallery never set it.
  const [ratio, setRatio] = useState<number>()
  return (
    <Pressable
      className={styles.tile}
      style={isLone ? { aspectRatio: ratio } : undefined}
      aria-label={altText(picture) || picture.name}
      hint="Åpne bildet"
      onPress={onPress}
    >
      {failed && 'Kunne ikke hente bildet'}
      {!failed && !url && isNear && <Spinner />}
      {url && (
        <img
          src={url}
          alt=""
          draggable={false}
          decoding="async"
          onLoad={({ currentTarget: { naturalHeight, naturalWidth } }) =>
            isLone && naturalHeight > 0 && setRatio(naturalWidth / naturalHeight)}
          onError={reload}
        />
      )}
      {overlay && <span className={styles.veil}>{overlay}</span>}
    </Pressable>
  )
}

/** Without an address to draw: it is asked for at each press, since it soon runs out. */
function FeedFileRow({ file }: { file: FeedFile }) {
  const { feedAttachments } = useStores()
  const openLink = useOpenLink()
  const [failed, setFailed] = useState(false)
  const [isOpening, setOpening] = useState(false)
  const name = file.name ?? 'Fil'
  const open = () => {
    // The row is only marked busy, not disabled, so a second press arrives here and is dropped
    // while the first still waits.
    if (isOpening) return
    setFailed(false)
    setOpening(true)
    // The flag is cleared after success and failure alike, so a failed row can be pressed again,
    // which also takes its message away.
    void feedAttachments.resolve(file).then(url => openLink(url), () => setFailed(true)).finally(() => setOpening(false))
  }
  return (
    <Pressable className={styles.file} aria-label={`Åpne ${name}`} aria-busy={isOpening} onPress={open}>
      <span className={styles.extension} aria-hidden>{extensionBadge(name)}</span>
      <span className={styles.words}>
        <Text as="div" lines={1} weight="500">{name}</Text>
        <Text as="div" size="meta" tone={failed ? 'danger' : 'muted'} role={failed ? 'alert' : undefined}>
          {failed ? 'Kunne ikke hente fila' : formatFileSize(file.size_bytes)}
        </Text>
      </span>
      <Icon name="download" size={18} />
    </Pressable>
  )
}

export function useFeedFileUrl(file: FeedFile, wanted = true) {
  const { feedAttachments: links } = useStores()
  const { attachment_id, company } = file
  // Depends on the two ids and not on the file, since FeedAttachments makes new file objects at
  // each render. The source thus keeps its identity while the ids stay the same.
  const source = useMemo(() => {
    const place = { attachment_id, company }
    return {
      cached: () => links.cached(place),
      resolve: () => links.resolve(place),
      forget: (url: string) => links.forget(place, url),
    }
  }, [links, attachment_id, company])
  return useSignedUrl(source, wanted)
}

/** True from the moment in which the element comes near the view. */
function useNear(element: RefObject<HTMLElement | null>): boolean {
  const [isNear, setIsNear] = useState(false)
  useEffect(() => {
    // The margin widens the clip of the scroll areas around the element by 400 pixels, so loading
    // starts before it is seen. A root margin would not reach past a nested scroll area.
    const observer = new IntersectionObserver(([entry]) => {
      // An observer also reports once at the start, when the element may still be far away.
      if (!entry!.isIntersecting) return
      setIsNear(true)
      // One sighting is enough: the value never goes back to false, so pictures stay when they are
      // scrolled away.
      observer.disconnect()
    }, { scrollMargin: '400px' } as IntersectionObserverInit)
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [element])
  return isNear
}
