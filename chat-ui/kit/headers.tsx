import type { ReactNode } from 'react'
import { MenuButton } from './buttons.tsx'
import { classes } from './classes.ts'
import styles from './headers.module.css'
import { Pressable, type PressableProps } from './Pressable.tsx'
import { Text } from './Text.tsx'

export function SectionHeader({ label, action }: { label: string; action?: ReactNode }) {
  return (
    <div className={styles.section}>
      <h2 className={classes(styles.capitals, styles.grow)}>{label}</h2>
      {action}
    </div>
  )
}

export function SectionLabel({ label }: { label: string }) {
  return <div className={classes(styles.capitals, styles.sectionLabel)}>{label}</div>
}

/** Stands above the drawer's folders and sections. */
export function DrawerSectionHeader({ title }: { title: string }) {
  return <h2 className={classes(styles.capitals, styles.sectionLabel)}>{title}</h2>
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
export function BackHeader({ title, subtitle, badge, onBack, right }: {
  title: string
  subtitle?: string
  badge?: ReactNode
  onBack: PressableProps['onPress']
  right?: ReactNode
}) {
  return (
    <header className={styles.backHeader}>
      <Pressable className={styles.back} aria-label="Tilbake" onPress={onBack}>
        <span aria-hidden>‹</span>
      </Pressable>
      {badge}
      <div className={styles.grow}>
        <Text as="h1" lines={1} weight="600">{title}</Text>
        {subtitle && <Text size="meta" tone="muted" lines={1}>{subtitle}</Text>}
      </div>
      {right}
    </header>
  )
}
