import { Icon } from '../icons/index.ts'
import { Pressable } from '../kit/index.ts'
import styles from './credit.module.css'

export type CardToggleProps = {
  isOpen: boolean
  title: string
  label: string
  hint?: string | false
  onPress: () => void
}

/** Opens and closes a part of a card. */
export function CardToggle({ isOpen, title, label, hint, onPress }: CardToggleProps) {
  return (
    <Pressable className={styles.toggle} aria-expanded={isOpen} aria-label={label} onPress={onPress}>
      <Icon name={isOpen ? 'chevron-down' : 'chevron-right'} size={16} />
      <span>{title}</span>
      {hint && <span className={styles.hint}>· {hint}</span>}
    </Pressable>
  )
}
