import { classes, Pressable, type PressableProps } from '../kit/index.ts'
import styles from './controls.module.css'

export type CardButtonProps = Pick<PressableProps, 'onPress' | 'disabled' | 'type' | 'role' | 'aria-label' | 'aria-pressed'> & {
  title: string
  kind?: 'primary' | 'secondary' | 'destructive'
  /** Shares the free space of its row. */
  grow?: boolean
  'data-costly'?: boolean
}

export function CardButton({ title, kind = 'secondary', grow, ...rest }: CardButtonProps) {
  return (
    <Pressable className={classes(styles.button, styles[kind], grow && styles.grow)} {...rest}>
      {title}
    </Pressable>
  )
}

export type ChoiceChipProps = Pick<PressableProps, 'onPress' | 'disabled'> & {
  title: string
  /** Left out where a press decides at once. */
  selected?: boolean
  'data-costly'?: boolean
}

export function ChoiceChip({ title, selected, ...rest }: ChoiceChipProps) {
  return (
    <Pressable className={classes(styles.chip, selected && styles.selected)} aria-pressed={selected} {...rest}>
      {title}
    </Pressable>
  )
}
