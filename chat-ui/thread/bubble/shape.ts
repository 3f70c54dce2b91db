import { classes } from '../../kit/index.ts'
import styles from './shape.module.css'

type Shape = { mine: boolean; leading: boolean; trailing: boolean }

/** The row that a bubble stands in, on the side of whoever wrote it. */
export const rowClasses = ({ mine, leading }: Pick<Shape, 'mine' | 'leading'>) =>
  classes(styles.row, mine && styles.mine, leading && styles.leading)

/** A bubble is round where its run begins and has a corner where it ends. */
export const bubbleClasses = ({ mine, leading, trailing }: Shape) =>
  classes(styles.bubble, mine && styles.mine, leading && styles.leading, trailing && styles.trailing)
