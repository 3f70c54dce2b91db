/*
 * Wraps a TextField with a search icon and, while there is text, a button that empties it. The
 * owner holds the text, so typing and emptying both go through onChange. Remaining props are
 * spread last and win over the defaults set here, such as spellCheck.
 */
import { useRef } from 'react'
import { IconButton } from './buttons.tsx'
import { classes } from './classes.ts'
import styles from './TextField.module.css'
import { TextField, type TextFieldProps } from './TextField.tsx'

export type SearchFieldProps = Omit<TextFieldProps, 'label' | 'icon' | 'trailing' | 'onChange' | 'value' | 'ref'> & {
  value: string
  onChange: (text: string) => void
  /** The button that empties it was pressed. */
  onClear?: () => void
  ref?: { current: HTMLInputElement | null }
  /** How high it is. */
  size?: number
}

/** Searches while somebody types. Its text is no prose, so nothing is corrected. */
export function SearchField({ value, onChange, onClear, ref, size = 38, className, ...rest }: SearchFieldProps) {
  const own = useRef<HTMLInputElement>(null)
  // Only one ref is attached, the caller's if there is one, so the button has to reach the input
  // through this one.
  const field = ref ?? own
  return (
    <TextField
      ref={field}
      icon="search"
      className={classes(styles.search, className)}
      autoCapitalize="off"
      autoCorrect="off"
      spellCheck={false}
      style={{ height: size - 2 }}
      value={value}
      onChange={onChange}
      trailing={value !== '' && (
        <IconButton
          icon="close"
          label="Tøm søket"
          size={size}
          iconSize={16}
          className={styles.clear}
          onPress={() => {
            // The owner has been told of the empty text before onClear runs. Deleting the text by
            // keys calls onChange alone.
            onChange('')
            onClear?.()
            // The button goes away once the value is empty and would take the focus with it, so
            // the field gets it back.
            field.current?.focus()
          }}
        />
      )}
      {...rest}
    />
  )
}
