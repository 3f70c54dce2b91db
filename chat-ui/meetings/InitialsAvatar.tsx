import styles from './InitialsAvatar.module.css'

/** Stands in where there is no picture. */
export function InitialsAvatar({ name, size = 64 }: { name: string; size?: number }) {
  return (
    <span className={styles.circle} style={{ width: size, height: size, fontSize: size / 2.6 }} aria-hidden>
      {meetingInitials(name)}
    </span>
  )
}

/** The first letters of the first two names. */
export function meetingInitials(name: string): string {
  const words = name.split(/\s+/).filter(Boolean).slice(0, 2)
  return words.map(word => [...word][0]!.toUpperCase()).join('') || '?'
}
