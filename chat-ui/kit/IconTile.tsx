import { Icon } from '../icons/Icon.tsx'
import type { IconName } from '../icons/glyphs.ts'
import { classes } from './classes.ts'
import styles from './IconTile.module.css'

/** An icon on a ground of its own, in front of what it stands for. */
export function IconTile({ icon, size, iconSize = 20, round }: {
  icon: IconName
  size: number
  iconSize?: number
  round?: boolean
}) {
  return (
    <span className={classes(styles.tile, round && styles.round)} style={{ width: size, height: size }}>
      <Icon name={icon} size={iconSize} />
    </span>
  )
}
