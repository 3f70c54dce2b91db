import { createContext, use, useLayoutEffect, useRef, useState, type ReactNode } from 'react'
import { hasGlyph } from '../icons/glyphs.ts'
import { Icon } from '../icons/Icon.tsx'
import { classes } from './classes.ts'
import { moveFocus, useFocusInside } from './focus.ts'
import { useKeys } from './keys.ts'
import { placePopover, popoverWidth } from './placePopover.ts'
import { Pressable, type Point, type Press } from './Pressable.tsx'
import styles from './Sheet.module.css'
import { Text } from './Text.tsx'
import { splitWidth, useWindowSize, type Size } from './windowSize.ts'

export type SheetProps = {
  title?: string
  /** The backdrop was pressed, or Escape: the owner takes the sheet away. */
  onClose: () => void
  /** Asks for a dialog in the middle. */
  dialog?: boolean
  size?: 'wide'
  /** Asks for a menu at this point. */
  anchor?: Point | null
  role?: 'dialog' | 'alertdialog' | 'menu'
  accessibilityLabel?: string
  children: ReactNode
}

/** True inside a popover, where rows are drawn tighter. */
export const compactSheetContext = createContext(false)

const menuContext = createContext(false)

/** Goes around each button that may stand in a menu: a menu owns items, and its buttons stay buttons inside them. */
export function MenuEntry({ children }: { children: ReactNode }) {
  return use(menuContext) ? <div role="menuitem">{children}</div> : children
}

/**
 * The container of every menu, picker and dialog: a popover at a point, a centred dialog, or a sheet from the
 * bottom, which is also what the other two become in a narrow window. Dialogs and bottom sheets fill the nearest
 * positioned ancestor, a popover stands above the whole window.
 */
export function Sheet({ title, onClose, dialog, size, anchor, role, accessibilityLabel, children }: SheetProps) {
  const window = useWindowSize()
  const wide = window.width >= splitWidth
  const form = anchor && wide ? 'popover' : dialog && wide ? 'dialog' : 'bottom'
  const layer = useRef<HTMLDivElement>(null)
  const panel = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const measured = useMeasuredPopover(form === 'popover', layer, panel)
  useFocusInside(content)
  useKeys({ Escape: onClose }, { modal: true })

  const isMenu = role === 'menu'
  const labelled = role !== undefined || accessibilityLabel !== undefined
  return (
    // One tree for all three forms, so that a half-written form survives when the window gets narrow.
    <div
      ref={layer}
      className={classes(styles.layer, styles[form], dialog && styles.roomy, size && styles[size])}
      popover={form === 'popover' ? 'manual' : undefined}
      data-sheet
      // What happens in a sheet is none of the business of the row or message that opened it.
      onClick={event => event.stopPropagation()}
      onContextMenu={event => event.stopPropagation()}
      onKeyDown={event => content.current && moveFocus(event, content.current)}
    >
      <button
        type="button"
        className={styles.backdrop}
        aria-label="Lukk"
        tabIndex={-1}
        onClick={onClose}
        onContextMenu={event => {
          event.preventDefault()
          onClose()
        }}
      />
      <div
        ref={panel}
        className={styles.panel}
        role={role}
        aria-label={labelled ? (accessibilityLabel ?? title) : undefined}
        // Only dialogs can say so; a menu is left before anything else is reached anyway.
        aria-modal={role && !isMenu ? true : undefined}
        style={
          form === 'popover' && anchor
            ? {
                width: popoverWidth,
                ...(measured ? placePopover(anchor, measured, window) : { left: anchor.x, top: anchor.y, opacity: 0 }),
              }
            : undefined
        }
      >
        {form === 'bottom' && <span className={styles.grabber} />}
        {title && (
          <Text as={isMenu ? 'div' : 'h2'} lines={1} className={styles.title}>
            {title}
          </Text>
        )}
        <div ref={content} className={styles.content} role={isMenu ? 'group' : undefined} tabIndex={-1}>
          <menuContext.Provider value={isMenu}>
            <compactSheetContext.Provider value={form === 'popover'}>{children}</compactSheetContext.Provider>
          </menuContext.Provider>
        </div>
      </div>
    </div>
  )
}

export type SheetItemProps = {
  label: string
  /** An icon's name, or an emoji. */
  icon?: string
  /** The row is one of several choices, or a setting that is on or off. */
  chosen?: boolean
  danger?: boolean
  onPress: (press: Press) => void
  hint?: string
  /** Everybody reads the hint, below the label. */
  showsHint?: boolean
  value?: string
  chevron?: boolean
  disabled?: boolean
}

export function SheetItem({
  label, icon: given, chosen, danger, onPress, hint, showsHint, value, chevron, disabled,
}: SheetItemProps) {
  const icon = given ?? (chosen === undefined ? undefined : chosen ? '✓' : '○')
  const compact = use(compactSheetContext)
  return (
    <MenuEntry>
      <Pressable
        className={classes(styles.item, compact && styles.compact, danger && styles.danger)}
        aria-label={value ? `${label}, ${value}` : showsHint ? label : undefined}
        aria-pressed={chosen}
        hint={hint}
        disabled={disabled}
        onPress={onPress}
        data-sheet-item
      >
        {icon && (
          <span className={styles.icon} aria-hidden>
            {hasGlyph(icon) ? <Icon name={icon} size={compact ? 18 : 20} /> : icon}
          </span>
        )}
        <span className={styles.label}>
          <Text as="div" lines={1}>{label}</Text>
          {showsHint && <Text as="div" size="meta" tone="muted" lines={2}>{hint}</Text>}
        </span>{' '}
        {value && (
          <Text lines={1} className={styles.value}>
            {value}
          </Text>
        )}
        {chevron && (
          <span className={styles.chevron} aria-hidden>
            ›
          </span>
        )}
      </Pressable>
    </MenuEntry>
  )
}

/**
 * Lifts the layer above everything, out of reach of scrollers and transforms around it, and answers the panel's
 * size. It is known before the first paint, so a menu never flashes at the place where it doesn't fit.
 */
function useMeasuredPopover(
  active: boolean,
  layer: { current: HTMLDivElement | null },
  panel: { current: HTMLDivElement | null },
): Size | null {
  const [size, setSize] = useState<Size | null>(null)
  useLayoutEffect(() => {
    const element = panel.current
    if (!active || !element) return
    if (!layer.current?.matches(':popover-open')) layer.current?.showPopover()
    const measure = () => {
      const { offsetWidth: width, offsetHeight: height } = element
      setSize(last => (last?.width === width && last.height === height ? last : { width, height }))
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => {
      observer.disconnect()
      setSize(null)
    }
  }, [active, layer, panel])
  return size
}
