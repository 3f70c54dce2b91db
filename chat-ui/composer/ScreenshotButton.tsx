import { Fragment, useState } from 'react'
import type { ScreenshotMode } from '../../common/records.ts'
import { Icon } from '../icons/index.ts'
import { IconButton, Pressable, Text, useDismiss } from '../kit/index.ts'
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
    <div ref={place}>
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
        <div className={styles.menu} role="menu" aria-label="Skjermbilde">
          <div className={styles.head}>
            <Text as="div" weight="600">Skjermbilde</Text>
            <Text as="div" size="meta" tone="muted">
              Zelto-vinduet skjules mens bildet tas, og kommer tilbake etterpå
            </Text>
          </div>
          {screenshotModes.map(({ mode, label, keys, about }) => (
            <Fragment key={mode}>
              {mode === 'clipboard' && <div className={styles.divider}>Kopier uten å legge ved</div>}
              <Pressable role="menuitem" className={styles.entry} aria-label={label} hint={about} onPress={() => capture(mode)}>
                <span className={styles.label}>
                  {label}
                  {about && <Text as="span" size="meta" tone="muted">{about}</Text>}
                </span>
                {keys && <Text size="meta" tone="muted">{keys}</Text>}
              </Pressable>
            </Fragment>
          ))}
          {copyPref && (
            <Pressable
              role="menuitemcheckbox"
              className={styles.entry}
              aria-label="Legg bildet på utklippstavlen også"
              aria-checked={isCopying}
              hint={copyingHint}
              onPress={() => askCopying(!isCopying)}
            >
              <span className={styles.label}>
                Legg bildet på utklippstavlen også
                <Text as="span" size="meta" tone="muted">{copyingHint}</Text>
              </span>
              {isCopying && <Icon name="check" size={16} />}
            </Pressable>
          )}
        </div>
      )}
    </div>
  )
}

const copyingHint = 'Da limer ⌘V bildet inn andre steder. Det du hadde kopiert, byttes ut.'
