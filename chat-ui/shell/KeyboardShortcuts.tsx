/*
 * Lists the keyboard shortcuts in groups, in a dialog of their own or wherever else the exported
 * table is placed. The groups and keys come from `shortcutHelpRows`; only the closing note is
 * written out here.
 */
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { ScrollArea, Sheet, SheetItem, Text } from '../kit/index.ts'
import { isMacPlatform } from '../platform.ts'
import styles from './KeyboardShortcuts.module.css'
import { shortcutHelpRows } from './shortcuts.ts'

export function ShortcutsHelpDialog({ onClose }: OverlayProps<'shortcuts'>) {
  return (
    <Sheet dialog role="dialog" title="Hurtigtaster" onClose={onClose}>
      <ScrollArea label="Alle hurtigtaster" className={styles.help}><ShortcutsTable /></ScrollArea>
      <SheetItem label="Lukk" onPress={onClose} />
    </Sheet>
  )
}

export function ShortcutsTable() {
  // Decides both the rows and the note, so the two name the keys of the same platform.
  const mac = isMacPlatform()
  // Each row is spoken as a whole through its `aria-label`, with "eller" between alternative keys;
  // the slash is what the eye sees instead. Keys serve as React keys, so they must differ within a
  // row.
  return (
    <>
      {shortcutHelpRows(mac).map(({ group, rows }) => (
        <section key={group} className={styles.group}>
          <Text as="h3" size="label" tone="faint" className={styles.heading}>{group}</Text>
          <ul>
            {rows.map(({ id, label, keys }) => (
              <li key={id} className={styles.row} aria-label={`${label}: ${keys.join(' eller ')}`}>
                <span className={styles.label}>{label}</span>
                <span className={styles.keys}>
                  {keys.map((key, index) => (
                    <span key={key}>
                      {index > 0 && <span className={styles.or}>/</span>}
                      <kbd className={styles.key}>{key}</kbd>
                    </span>
                  ))}
                </span>
              </li>
            ))}
          </ul>
        </section>
      ))}
      <Text as="p" size="secondary" tone="muted" className={styles.note}>
        {mac ? '⌘K og ⌘N' : 'Ctrl+K og Ctrl+N'} ligger i menylinjen. Enter og Shift+Enter er skrivefeltets egne.
      </Text>
    </>
  )
}
