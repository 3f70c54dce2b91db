import { Icon } from '../icons/index.ts'
import { Pressable } from '../kit/index.ts'
import styles from './credit.module.css'

export type CardToggleProps = {
  isOpen: boolean
  title: string
  /** What a press does. */
  label: string
  hint?: string | false
  onPress: () => void
}

/** Opens and closes a part of a card. */
export function CardToggle({ isOpen, title, label, hint, onPress }: CardToggleProps) {
  return (
    <div className={styles.toggle}>
      <Pressable aria-expanded={isOpen} {...named(title, label)} onPress={onPress}>
        <Icon name={isOpen ? 'chevron-down' : 'chevron-right'} size={16} />
        {title}
      </Pressable>
      {hint && <span className={styles.hint}>· {hint}</span>}
    </div>
  )
}

/**
 * What is read out for a control. Whoever speaks to the machine says what stands on it, so a label that leaves that out
 * only comes after it.
 */
export const named = (title: string, label: string) =>
  label.toLowerCase().includes(title.toLowerCase()) ? { 'aria-label': label } : { hint: label }
