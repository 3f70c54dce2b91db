import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/glyphs.ts'
import { classes } from './classes.ts'
import styles from './IconTile.module.css'

/** An icon on a ground of its own, in front of what it stands for. */
export function IconTile({ icon, size, iconSize = 20, round, tone }: {
  icon: IconName
  size: number
  iconSize?: number
  round?: boolean
  tone?: 'muted' | 'brand'
}) {
  return (
    <span className={classes(styles.tile, round && styles.round, tone && styles[tone])} style={{ width: size, height: size }}>
      <Icon name={icon} size={iconSize} />
    </span>
  )
}
