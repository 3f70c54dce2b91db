import { useState } from 'react'
import type { Appearance } from '../../chat-core/api/types.ts'
import { initialsFor } from '../../chat-core/text/names.ts'
import { classes } from '../kit/index.ts'
import { hashNameToIndex, palette, useTheme } from '../theme/index.ts'
import styles from './Avatar.module.css'

export type AvatarProps = {
  /** Gives the person, group or company its colour, the same one everywhere. */
  email: string
  name?: string
  /** A picture. While it can't be shown, the initials stand in. */
  url?: string | null
  size?: number
  online?: boolean
  /** How a group wants to look. */
  appearance?: Appearance | null
}

/** The round mark of a person, a group or a company. */
export function Avatar({ email, name, url, size = 40, online, appearance }: AvatarProps) {
  const { avatarTint, senderInk } = useTheme()
  const [failedUrl, setFailedUrl] = useState<string | null>(null)
  const index = hashNameToIndex(email.toLowerCase(), avatarTint.length)
  const tint = avatarTints[appearance?.color ?? '']
  const { emoji } = appearance ?? {}
  return (
    <span aria-hidden className={styles.avatar} style={{ width: size, height: size }}>
      {isPicture(url) && url !== failedUrl ? (
        <img className={styles.face} src={url} alt="" draggable={false} onError={() => setFailedUrl(url)} />
      ) : (
        <span
          className={classes(styles.face, styles.letters)}
          style={{
            background: tint ?? avatarTint[index],
            // As it stands, a person's colour is too pale for letters on the tint.
            color: tint ? palette.ink : `color-mix(in srgb, ${senderInk[index]} 75%, var(--txt))`,
            fontSize: Math.round(size * (emoji ? 0.5 : 0.36)),
          }}
        >
          {emoji || initialsFor(name || email)}
        </span>
      )}
      {online && <span className={styles.online} style={{ width: dotSize(size), height: dotSize(size) }} />}
    </span>
  )
}

/** The colours among which a group can choose. They stay the same in the dark. */
export const avatarTints: Readonly<Record<string, string | undefined>> = {
  brand: palette.brand,
  stone: palette.stone,
  sage: palette.sage,
  blush: palette.blush,
  lavender: palette.lavender,
  sky: '#cfe3f5',
  amber: '#f7e2b0',
  rose: '#f5cdd6',
}

const dotSize = (size: number) => Math.max(9, Math.round(size / 4))

const isPicture = (url: string | null | undefined): url is string =>
  /^\s*(?:https?:|data:image\/|blob:|file:|content:)/i.test(url ?? '')
