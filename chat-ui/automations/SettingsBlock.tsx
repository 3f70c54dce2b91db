import { useEffect, useMemo, useRef, type ReactNode } from 'react'
import { useStore } from 'zustand'
import type { ChannelSettings } from '../../chat-core/api/automations.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import {
  channelSettingsPlace, createChannelSettings, type Automation, type ChannelSettingsState,
} from '../../chat-core/automations/channelSettings.ts'
import { ErrorLine, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import styles from './automations.module.css'

/** The settings of one channel, fetched when they are first shown. */
export function useChannelSettings<Settings extends ChannelSettings, Preview>(
  conversation: ConversationRef,
  automation: Automation<Settings, Preview>,
) {
  const { chat, notices } = useStores()
  const store = useMemo(
    () => createChannelSettings(chat, conversation, automation, { notices }),
    [automation, chat, conversation, notices],
  )
  useToldHere(channelSettingsPlace(conversation))
  useEffect(() => void store.getState().load(), [store])
  return { store, state: useStore(store) }
}

/** What the settings of all channels look like: their heading, and whatever stands there until they can be changed. */
export function SettingsBlock<Settings>({ title, state, missing, forbidden, children }: {
  title: string
  state: Pick<ChannelSettingsState<Settings, unknown>, 'error' | 'phase' | 'settings'>
  /** For a channel that has none. */
  missing: ReactNode
  /** For people who may not even read them; else they see what the server says. */
  forbidden?: string
  children: (settings: Settings) => ReactNode
}) {
  const { error, phase, settings } = state
  return (
    <section className={styles.block} aria-label={title}>
      <Text as="h3" size="label" tone="faint">{title}</Text>
      {phase === 'loading' && <Note>Henter…</Note>}
      {phase === 'missing' && missing}
      {phase === 'forbidden' && forbidden ? <Note>{forbidden}</Note> : !settings && <ErrorLine text={error} />}
      {settings && children(settings)}
    </section>
  )
}

export const Note = ({ children }: { children: ReactNode }) => (
  <Text as="p" size="secondary" tone="muted">{children}</Text>
)

export const readOnlyNote = 'Du kan se oppsettet. Eieren av samtalen eller en selskapsadministrator kan endre det.'

/** What the last save changed. */
export function SavedList({ changed }: { changed: readonly string[] }) {
  return (
    <News text={changed.join()} role="status">
      {changed.length > 0 && <Text as="h4" size="label" tone="ok">LAGRET</Text>}
      {changed.map((line, index) => <Text key={index} as="p" size="secondary" lines={3}>{line}</Text>)}
    </News>
  )
}

/** What an action has to say, and why one failed. */
export function Outcome({ info = '', error }: { info?: string; error: string }) {
  return (
    <News text={info + error}>
      <Text as="div" size="secondary" role="status">{info}</Text>
      <ErrorLine text={error} />
    </News>
  )
}

/** Always in the page, so that what comes is read out. It may lie over the controls, but not over the one in use. */
function News({ text, role, children }: { text: string; role?: 'status'; children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const inUse = document.activeElement
    if (text && box.current?.parentElement?.contains(inUse)) inUse?.scrollIntoView({ block: 'nearest' })
  }, [text])
  return <div ref={box} role={role} className={text ? styles.news : styles.noNews}>{children}</div>
}
