import { useMemo } from 'react'
import { avatarFor } from '../../chat-core/profile/avatar.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { Pressable } from '../kit/index.ts'
import { Avatar } from '../people/Avatar.tsx'
import { useChat, useStores } from '../stores.tsx'
import styles from './AccountMenu.module.css'

/** My own mark, which opens the menu of my accounts. */
export function AccountButton({ size = 34 }: { size?: number }) {
  const { shell } = useStores()
  const me = useChat(state => state.me)
  return (
    <Pressable
      className={styles.button}
      aria-label={`${displayNameFromEmail(me)} — konto og innstillinger`}
      aria-haspopup="menu"
      onPress={({ anchor }) => shell.getState().show({ kind: 'accountMenu', anchor })}
    >
      <MyAvatar size={size} />
    </Pressable>
  )
}

export function MyAvatar({ size }: { size: number }) {
  const me = useChat(state => state.me)
  const conversations = useChat(state => state.conversations)
  const directory = useChat(state => state.directory)
  const url = useMemo(() => avatarFor(me, { conversations, directory }), [me, conversations, directory])
  return <Avatar email={me} url={url} size={size} />
}
