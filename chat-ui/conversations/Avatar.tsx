import { initialsFor } from '../../chat-core/text/names.ts'
import { hashNameToIndex, useTheme } from '../theme/index.ts'
import styles from './Avatar.module.css'

/** A person's or a group's round mark: initials on the colour that the e-mail gives them everywhere. */
export function Avatar({ email, name, size = 40 }: { email: string; name?: string; size?: number }) {
  const { avatarTint, senderInk } = useTheme()
  const index = hashNameToIndex(email.toLowerCase(), avatarTint.length)
  return (
    <span
      aria-hidden
      className={styles.avatar}
      style={{
        width: size,
        height: size,
        background: avatarTint[index],
        color: senderInk[index],
        fontSize: Math.round(size * 0.36),
      }}
    >
      {initialsFor(name || email)}
    </span>
  )
}
