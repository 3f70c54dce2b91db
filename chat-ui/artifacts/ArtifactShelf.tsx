import { artifactItemTitle } from '../../chat-core/artifacts/items.ts'
import type { LibraryItem } from '../../chat-core/artifacts/library/walk.ts'
import { Icon } from '../icons/index.ts'
import { Pressable, ScrollArea, SectionHeader, Text } from '../kit/index.ts'
import styles from './artifacts.module.css'

/** Some pages side by side, as small cards. */
export function ArtifactShelf({ title, items, onOpen }: {
  title: string
  items: readonly LibraryItem[]
  onOpen: (fileId: string) => void
}) {
  return (
    <section aria-label={title}>
      <SectionHeader label={title} />
      <ScrollArea horizontal className={styles.shelf}>
        {items.map(item => {
          const name = artifactItemTitle(item)
          return (
            <Pressable
              key={item.file.file_id}
              className={styles.small}
              aria-label={`Åpne ${name}`}
              onPress={() => onOpen(item.file.file_id)}
            >
              <Icon name="artifact" size={18} />
              <Text as="div" lines={2} size="secondary" weight="600">{name}</Text>
              <Text as="div" lines={1} size="meta" tone="muted">{item.path.join(' / ') || 'Artifacts'}</Text>
            </Pressable>
          )
        })}
      </ScrollArea>
    </section>
  )
}
