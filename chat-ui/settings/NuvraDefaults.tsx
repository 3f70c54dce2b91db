/*
 * Sets what the assistant may do in new conversations and lists the existing ones whose own
 * settings differ. The defaults come from the preferences, and changes go back through `setNuvra`.
 * The list compares the conversations in the chat store with those same defaults, so a changed
 * default alters the list above which it stands. Both wait until the preferences are loaded.
 */
import { useStore } from 'zustand'
import type { Conversation } from '../../chat-core/api/types.ts'
import { settingsOf, type NuvraSettings } from '../../chat-core/assistant/nuvraSettings.ts'
import { conversationsDifferingFromDefaults } from '../../chat-core/profile/conversationDefaults.ts'
import { useChat, useStores } from '../stores.tsx'
import { SettingsCard, SettingsChoiceRow, SettingsFootnote, SettingsNavRow, SettingsToggleRow } from './rows.tsx'
import { usePreferences } from './usePreferences.ts'

/**
 * `as const` keeps the values as literals, so the chosen one fits the type of `suggestions`.
 */
const suggestModes = [
  { value: 'auto', label: 'Når noen skriver' },
  { value: 'manual', label: 'Når jeg ber om det' },
] as const

/** What the assistant may do in new conversations, and where it may do something else. */
export function NuvraDefaultsSettings() {
  const { shell, voice } = useStores()
  // Before `loaded` the controls are disabled and the list of differing conversations isn't
  // mounted, since a comparison with defaults that aren't known yet could name the wrong ones.
  const { nuvra, loaded, setNuvra } = usePreferences()
  return (
    <>
      <SettingsCard title="Standard for nye samtaler">
        <SettingsToggleRow
          label="Nuvra kan lese"
          hint="Gjelder samtaler du oppretter fra nå av. Aldri i en sikker samtale."
          value={nuvra.canReadDefault}
          disabled={!loaded}
          onChange={on => setNuvra({ canReadDefault: on })}
        />
        <SettingsChoiceRow
          label="Forslag til svar"
          hint="Når Nuvra leser, foreslår hun svar over feltet"
          value={nuvra.suggestions}
          choices={suggestModes}
          disabled={!loaded}
          onChange={suggestions => setNuvra({ suggestions })}
        />
      </SettingsCard>
      {loaded && <DifferingConversations />}
      <SettingsCard>
        <SettingsNavRow
          label="Snakk med Nuvra"
          hint="Åpner Nuvra, uten å slå på lesing i noen samtale"
          onPress={() => {
            // The settings lie over nearly the whole window, so they are closed before the panel
            // opens.
            shell.getState().close('settings')
            voice.getState().openPanel()
          }}
        />
      </SettingsCard>
      <SettingsFootnote>
        Standarden endrer ikke samtalene du har. Valget for én samtale ligger i samtalens meny under «Nuvra og
        svarforslag».
      </SettingsFootnote>
    </>
  )
}

function DifferingConversations() {
  const { chat, preferences } = useStores()
  const conversations = useChat(state => state.conversations)
  const defaults = useStore(preferences, state => state.nuvra)
  // Worked out on each render from two live stores and kept nowhere, so a row goes away by itself
  // once its conversation matches the defaults.
  const differing = conversationsDifferingFromDefaults(conversations, defaults)
  return (
    <SettingsCard title="Samtaler som avviker">
      {differing.length === 0 && <SettingsNavRow label="Ingen" hint="Alle samtalene dine følger standarden over" />}
      {differing.map(row => (
        <SettingsNavRow
          key={row.conversation_id}
          label={nameOf(row)}
          value={describe(settingsOf(row))}
          onPress={() => void chat.getState().openConversation(row.conversation_id)}
        />
      ))}
    </SettingsCard>
  )
}

/**
 * `||` and not `??`: an empty title also falls through to the next. An empty display title with
 * the title "Tur" gives "Tur".
 */
const nameOf = ({ display_title, title }: Conversation) => display_title || title || 'Samtale uten navn'

/**
 * Reading decides first: without it the way of suggesting is not mentioned, whatever it is set to.
 * With reading on, "manual" gives "Leser · når du ber", and other values give just "Leser".
 */
function describe({ nuvraRead, nuvraSuggest }: NuvraSettings): string {
  if (!nuvraRead) return 'Leser ikke'
  return nuvraSuggest === 'manual' ? 'Leser · når du ber' : 'Leser'
}
