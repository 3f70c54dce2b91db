import { Fragment, useRef, useState } from 'react'
import type { ScreenshotMode } from '../../common/records.ts'
import { Icon } from '../icons/index.ts'
import {
  IconButton, moveFocus, Pressable, Text, useDismiss, useFocusInside, type PressableProps,
} from '../kit/index.ts'
import styles from './ScreenshotButton.module.css'
import { screenshotModes } from './screenshots.ts'

export type ScreenshotControls = {
  onCapture: (mode: ScreenshotMode) => void
  busy: boolean
  /** Why the last one wasn't taken. */
  problem: string | null
  /** Says that the last one went to the clipboard alone. */
  copied: string | null
  /** The last one is on the clipboard too. */
  clipboardNote: boolean
  /** Reads or sets whether pictures also go to the clipboard. */
  copyPref?: (on?: boolean) => Promise<boolean>
  onOpenSettings?: () => void
  onDismissProblem: () => void
}

type ScreenshotButtonProps = Pick<ScreenshotControls, 'onCapture' | 'busy' | 'copyPref'> & { disabled: boolean }

/** A press opens the menu; holding the button takes a part of the screen at once. */
export function ScreenshotButton({ onCapture, busy, copyPref, disabled }: ScreenshotButtonProps) {
  const [isOpen, setIsOpen] = useState(false)
  const [isCopying, setIsCopying] = useState(true)
  const place = useDismiss(isOpen, () => setIsOpen(false))

  const askCopying = (on?: boolean) => void copyPref?.(on).then(setIsCopying, () => undefined)
  function toggle() {
    if (!isOpen) askCopying()
    setIsOpen(!isOpen)
  }
  function capture(mode: ScreenshotMode) {
    setIsOpen(false)
    onCapture(mode)
  }
  return (
    <div ref={place} className={styles.place}>
      <IconButton
        icon="screenshot"
        label="Ta skjermbilde"
        hint="Velg utvalg, vindu eller hele skjermen. Bildet venter over feltet til du sender"
        iconSize={20}
        selected={isOpen || undefined}
        aria-expanded={isOpen}
        aria-haspopup="menu"
        disabled={disabled || busy}
        onPress={toggle}
        onLongPress={() => capture('selection')}
      />
      {isOpen && (
        <ScreenshotMenu
          onChoose={capture}
          isCopying={isCopying}
          onCopying={copyPref && (() => askCopying(!isCopying))}
        />
      )}
    </div>
  )
}

function ScreenshotMenu({ onChoose, isCopying, onCopying }: {
  onChoose: (mode: ScreenshotMode) => void
  isCopying: boolean
  onCopying?: () => void
}) {
  const menu = useRef<HTMLDivElement>(null)
  useFocusInside(menu)
  return (
    <div
      ref={menu}
      className={styles.menu}
      role="menu"
      aria-label="Skjermbilde"
      tabIndex={-1}
      onKeyDown={event => moveFocus(event, event.currentTarget)}
    >
      <div className={styles.head}>
        <Text as="div" weight="600">Skjermbilde</Text>
        <Text as="div" size="meta" tone="muted">
          Zelto-vinduet skjules mens bildet tas, og kommer tilbake etterpå
        </Text>
      </div>
      {screenshotModes.map(({ mode, label, keys, about }) => (
        <Fragment key={mode}>
          {mode === 'clipboard' && (
            <Text as="div" size="label" tone="faint" className={styles.divider}>Kopier uten å legge ved</Text>
          )}
          <Entry role="menuitem" label={label} about={about} onPress={() => onChoose(mode)}>
            {keys && <Text size="meta" tone="muted">{keys}</Text>}
          </Entry>
        </Fragment>
      ))}
      {onCopying && (
        <Entry
          role="menuitemcheckbox"
          label="Legg bildet på utklippstavlen også"
          about="Da limer ⌘V bildet inn andre steder. Det du hadde kopiert, byttes ut."
          aria-checked={isCopying}
          onPress={onCopying}
        >
          {isCopying && <Icon name="check" size={16} />}
        </Entry>
      )}
    </div>
  )
}

function Entry({ label, about, children, ...rest }: PressableProps & { label: string; about?: string }) {
  return (
    <Pressable className={styles.entry} aria-label={label} hint={about} data-sheet-item {...rest}>
      <span className={styles.label}>
        {label}
        {about && <Text size="meta" tone="muted">{about}</Text>}
      </span>
      {children}
    </Pressable>
  )
}
