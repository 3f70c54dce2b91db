import type { LinkPreview } from '../../../chat-core/api/types.ts'
import { Pressable, Text } from '../../kit/index.ts'
import { useOpenLink } from '../../openLink.ts'
import styles from './LinkPreviewBox.module.css'

export function LinkPreviewBox({ preview }: { preview: LinkPreview }) {
  const openLink = useOpenLink()
  const { title, description } = preview
  return (
    <Pressable className={styles.box} role="link" onPress={() => void openLink(preview.url)}>
      {preview.image_url && (
        <img className={styles.image} src={preview.image_url} alt={title || 'Forhåndsvisning'} loading="lazy" draggable={false} />
      )}
      {preview.site_name && <Text as="div" lines={1} className={styles.site}>{preview.site_name}</Text>}
      {title && <Text as="div" lines={2} weight="600" size="secondary">{title}</Text>}
      {description && <Text as="div" lines={3} size="meta" tone="muted">{description}</Text>}
    </Pressable>
  )
}
