import type { ReactNode } from 'react'
import { takeTyped } from '../../../chat-core/mail/drafts.ts'
import type { AddressField } from '../../../chat-core/mail/state.ts'
import { IconButton, Text } from '../../kit/index.ts'
import { useMail, useStores } from '../../stores.tsx'
import styles from './composer.module.css'

const nobody: string[] = []

/** Typed addresses become chips. What is no address yet stays in the field. */
export function AddressChipField({ field, label, autoFocus, trailing }: {
  field: AddressField
  label: string
  autoFocus?: boolean
  trailing?: ReactNode
}) {
  const { mail } = useStores()
  const chips = useMail(state => state.writing?.[field] ?? nobody)
  const typed = useMail(state => state.writing?.typed[field] ?? '')
  const isSending = useMail(state => state.sending)

  const take = () => {
    const { write, writing } = mail.getState()
    if (writing) write(takeTyped(writing, field))
  }
  const type = (text: string) => {
    const { write, writing } = mail.getState()
    if (!writing) return
    write({ typed: { ...writing.typed, [field]: text } })
    if (/[,;\s]$/.test(text)) take()
  }
  return (
    <div className={styles.row}>
      <span className={styles.label} aria-hidden>{label}</span>
      <div className={styles.chips}>
        {chips.map(address => (
          <span key={address} className={styles.chip}>
            <Text lines={1}>{address}</Text>
            <IconButton
              icon="close"
              label={`Fjern ${address}`}
              size={22}
              disabled={isSending}
              onPress={() => mail.getState().write({ [field]: chips.filter(one => one !== address) })}
            />
          </span>
        ))}
        <input
          className={styles.field}
          type="text"
          inputMode="email"
          autoCapitalize="off"
          autoComplete="off"
          autoCorrect="off"
          spellCheck={false}
          autoFocus={autoFocus}
          aria-label={label}
          placeholder={chips.length > 0 ? undefined : `Legg til ${field === 'to' ? 'mottaker' : label.toLowerCase()}`}
          readOnly={isSending}
          value={typed}
          onChange={event => type(event.target.value)}
          onBlur={take}
          onKeyDown={event => {
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
            event.preventDefault()
            take()
          }}
        />
      </div>
      {trailing}
    </div>
  )
}
