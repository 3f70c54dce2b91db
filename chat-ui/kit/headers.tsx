import type { ReactNode } from 'react'
import { IconButton, MenuButton } from './buttons.tsx'
import styles from './headers.module.css'
import type { PressableProps } from './Pressable.tsx'
import { Text } from './Text.tsx'

export function SectionHeader({ label, action }: { label: string; action?: ReactNode }) {
  return (
    <div className={styles.section}>
      <Text as="h2" size="label" tone="faint" className={styles.grow}>{label}</Text>
      {action}
    </div>
  )
}

export function SectionLabel({ label }: { label: string }) {
  return <Text as="div" size="label" tone="faint" className={styles.sectionLabel}>{label}</Text>
}

/** Stands above the drawer's folders and sections. */
export function DrawerSectionHeader({ title }: { title: string }) {
  return <Text as="h2" size="label" tone="faint" className={styles.sectionLabel}>{title}</Text>
}

/** The large title bar of the business screens. */
export function ScreenTitleBar({ title, brand, onMenu }: {
  title: string
  brand?: ReactNode
  onMenu?: PressableProps['onPress']
}) {
  return (
    <header className={styles.titleBar}>
      {onMenu && <MenuButton onPress={onMenu} />}
      <Text as="h1" size="pageTitle" lines={1} className={styles.grow}>{title}</Text>
      {brand}
    </header>
  )
}

/** The compact header of a screen that was opened from a list. */
export function BackHeader({ title, subtitle, badge, backLabel = 'Tilbake', onBack, right }: {
  title: string
  subtitle?: string
  badge?: ReactNode
  backLabel?: string
  onBack?: PressableProps['onPress']
  right?: ReactNode
}) {
  return (
    <header className={styles.backHeader}>
      {onBack && <IconButton icon="back" label={backLabel} onPress={onBack} />}
      {badge}
      <div className={styles.grow}>
        <Text as="h1" lines={1} weight="600">{title}</Text>
        {subtitle && <Text size="meta" tone="muted" lines={1}>{subtitle}</Text>}
      </div>
      {right}
    </header>
  )
}
