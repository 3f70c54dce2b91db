import { useEffect, useRef, type KeyboardEvent, type ReactNode } from 'react'
import { classes } from './classes.ts'
import { Pressable } from './Pressable.tsx'
import { ScrollArea } from './ScrollArea.tsx'
import styles from './TabStrip.module.css'
import { Text } from './Text.tsx'

export type Tab<Key extends string> = {
  key: Key
  label: string
  accessibilityLabel?: string
  glyph?: ReactNode
  badge?: number
}

export type TabStripProps<Key extends string> = {
  tabs: readonly Tab<Key>[]
  value: Key
  onChange: (key: Key) => void
  dense?: boolean
  /** `stretch` gives every tab an equal share of the width; else they scroll sideways. */
  align?: 'stretch'
}

export function TabStrip<Key extends string>({ tabs, value, onChange, dense, align }: TabStripProps<Key>) {
  const reachable = tabs.some(tab => tab.key === value) ? value : tabs[0]?.key
  const strip = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const element = strip.current
    if (!element) return
    // Answers at once, and again whenever the strip gets narrower.
    const observer = new ResizeObserver(() => showChosen(element))
    observer.observe(element)
    return () => observer.disconnect()
  }, [value])
  return (
    <ScrollArea
      ref={strip}
      horizontal
      role="tablist"
      className={classes(styles.strip, align && styles[align])}
      onKeyDown={walkTabs}
    >
      {tabs.map(tab => (
        <Pressable
          key={tab.key}
          role="tab"
          className={classes(styles.tab, dense && styles.dense)}
          aria-label={tab.accessibilityLabel}
          aria-selected={tab.key === value}
          tabIndex={tab.key === reachable ? 0 : -1}
          onPress={() => onChange(tab.key)}
        >
          {tab.glyph}
          <Text lines={1}>{tab.label}</Text>{' '}
          {tab.badge !== undefined && tab.badge > 0 && (
            <span className={styles.badge}>{tab.badge > 99 ? '99+' : tab.badge}</span>
          )}
        </Pressable>
      ))}
    </ScrollArea>
  )
}

/** Scrolls the strip alone, never what is around it. */
function showChosen(strip: HTMLElement): void {
  const chosen = strip.querySelector('[aria-selected=true]')?.getBoundingClientRect()
  if (!chosen) return
  const { left, right } = strip.getBoundingClientRect()
  strip.scrollLeft += Math.min(0, chosen.left - left - margin) + Math.max(0, chosen.right - right + margin)
}
/** Shows that there are more beside it. */
const margin = 16

/** For a `tablist`: arrows go from tab to tab. */
export function walkTabs(event: KeyboardEvent<HTMLElement>): void {
  const { key, altKey, ctrlKey, metaKey, currentTarget } = event
  const step = /^Arrow(Right|Down)$/.test(key) ? 1 : /^Arrow(Left|Up)$/.test(key) ? -1 : 0
  if (!step || altKey || ctrlKey || metaKey) return
  const tabs = [...currentTarget.querySelectorAll<HTMLElement>('[role=tab]')]
  tabs.at((tabs.indexOf(document.activeElement as HTMLElement) + step) % tabs.length)?.focus()
  event.preventDefault()
}
