/*
 * Draws the rows for lists of people: one for a person, and one for an action that sits among
 * them. Both take the keyboard's position through `active` and pass it to `useCursorRow`, whose
 * ref is put on the pressable element. The person's row also serves as a tick box when `chosen` is
 * given.
 */
import { memo, type ReactNode } from 'react'
import type { DirectoryMember } from '../../chat-core/api/types.ts'
import { memberDisplayName } from '../../chat-core/text/people.ts'
import type { IconName } from '../icons/index.ts'
import { classes, IconTile, Pressable, Text, useCursorRow } from '../kit/index.ts'
import { Avatar } from './Avatar.tsx'
import { Highlighted } from './Highlighted.tsx'
import styles from './rows.module.css'

export type PersonRowProps = {
  member: DirectoryMember
  /** Its words stand out in the name. */
  query?: string
  /** In place of the companies and the address. */
  subtitle?: string
  /** Pass the same function again, so that the row isn't drawn for nothing. */
  onPress: (member: DirectoryMember) => void
  dimmed?: boolean
  /** The keyboard's cursor is here. */
  active?: boolean
  /** For rows of which several can be chosen. */
  chosen?: boolean
  /**
   * Drawn last in the row, after the tick mark if there is one.
   */
  trailing?: ReactNode
  compact?: boolean
  hint?: string
}

/**
 * `chosen` has three states: undefined is a plain row, while false and true show '○' and '✓' and
 * set `aria-pressed`. The default for `hint` reads `chosen`, so it must come after it in the
 * parameter list.
 */
export const PersonRow = memo(function PersonRow({
  member, query = '', subtitle, onPress, dimmed, active = false, chosen, trailing, compact,
  hint = chosen === undefined ? 'Åpne en direktemelding' : undefined,
}: PersonRowProps) {
  const row = useCursorRow(active)
  const name = memberDisplayName(member)
  const { email, avatar_url, companies, company_name: company, online } = member
  const about = [companies?.length ? companies.join(' · ') : company, email].filter(Boolean).join(' · ')
  return (
    <Pressable
      ref={row}
      className={classes(styles.row, active && styles.active, dimmed && styles.dimmed)}
      aria-label={[name, company, online && 'pålogget'].filter(Boolean).join(', ')}
      aria-pressed={chosen}
      hint={hint}
      onPress={() => onPress(member)}
    >
      <Avatar email={email} name={name} url={avatar_url} size={compact ? 36 : 44} online={online} />
      <span className={styles.words}>
        <Text as="div" lines={1}><Highlighted text={name} query={query} /></Text>
        <Text as="div" lines={1} size="meta" tone="muted">
          {subtitle === undefined && online && <span className={styles.online}>Pålogget · </span>}
          {subtitle ?? about}
        </Text>
      </span>
      {chosen !== undefined && <span className={styles.choice} aria-hidden>{chosen ? '✓' : '○'}</span>}
      {trailing}
    </Pressable>
  )
})

type ActionRowProps = { icon: IconName; title: string; subtitle?: string; active?: boolean; onPress: () => void }

/** Something to do, among rows of people. */
export function ActionRow({ icon, title, subtitle, active = false, onPress }: ActionRowProps) {
  // Uses the same cursor hook as the rows of people, so the keyboard passes through a mixed list
  // in one way.
  const row = useCursorRow(active)
  return (
    <Pressable
      ref={row}
      className={classes(styles.row, active && styles.active)}
      aria-label={title}
      hint={subtitle}
      onPress={onPress}
    >
      <IconTile round icon={icon} size={44} />
      <span className={styles.words}>
        <Text as="div" lines={1} weight="500">{title}</Text>
        {subtitle && <Text as="div" lines={1} size="meta" tone="muted">{subtitle}</Text>}
      </span>
    </Pressable>
  )
}
