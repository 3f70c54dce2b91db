import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import type { ComposerPrefs } from '../../chat-core/profile/preferences.ts'
import { compactSheetContext, SheetItem } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { SettingsCard, SettingsFootnote, SettingsNavRow, SettingsToggleRow, useRowAction } from './rows.tsx'
import { usePreferences } from './usePreferences.ts'
import styles from './WritingSettings.module.css'

export function WritingSettings() {
  const { composer, setComposer } = usePreferences()
  const toggle = (key: 'enterSends' | 'spellcheck' | 'linkPreviews', label: string, hint: string, tag?: string) => (
    <SettingsToggleRow
      {...{ label, hint, tag }}
      value={composer[key]}
      onChange={on => setComposer({ [key]: on })}
    />
  )
  return (
    <>
      <SettingsCard title="Skriving">
        {toggle(
          'enterSends',
          'Enter sender',
          composer.enterSends ? 'Shift+Enter gir ny linje' : 'Enter gir ny linje, ⌘Enter sender',
          'Mac',
        )}
        {toggle('spellcheck', 'Rettskriving', 'Understreker ord som kan være feilstavet mens du skriver')}
        {toggle('linkPreviews', 'Forhåndsvisning av lenker', 'Kortet med tittel og bilde under en melding med lenke')}
      </SettingsCard>
      <SettingsCard title="Oversettelse">
        <ReadLanguage value={composer.readLanguage} onChange={readLanguage => setComposer({ readLanguage })} />
      </SettingsCard>
      <SettingsFootnote>
        Følger deg til dine andre enheter. Språk og oversettelse for én samtale stilles fortsatt i samtalens egen meny.
      </SettingsFootnote>
    </>
  )
}

type Language = ComposerPrefs['readLanguage']

function ReadLanguage({ value, onChange }: { value: Language; onChange: (language: Language) => Promise<void> }) {
  const { translations } = useStores()
  const languages = useStore(translations, state => state.languages)
  const [open, setOpen] = useState(false)
  const { error, run } = useRowAction('Standard lesespråk')
  useEffect(() => void translations.getState().loadLanguages(), [translations])
  const choose = (language: Language) => () => {
    setOpen(false)
    void run(() => onChange(language))
  }
  return (
    <>
      <SettingsNavRow
        label="Standard lesespråk"
        hint="Nye samtaler du oppretter, oversettes til dette. Samtalene du har, beholder sitt valg."
        value={value ? (languages.find(({ code }) => code === value)?.name ?? value) : 'Av'}
        error={error}
        expanded={open}
        onPress={() => setOpen(!open)}
      />
      {open && (
        <compactSheetContext.Provider value>
          <div className={styles.languages}>
            <SheetItem label="Av" hint="Ingen oversettelse i nye samtaler" chosen={value === null} onPress={choose(null)} />
            {languages.map(({ code, name }) => (
              <SheetItem key={code} label={name} chosen={code === value} onPress={choose(code)} />
            ))}
            {languages.length === 0 && (
              <SettingsNavRow label="Ingen språk" hint="Serveren svarte ikke med språklisten. Prøv igjen senere." />
            )}
          </div>
        </compactSheetContext.Provider>
      )}
    </>
  )
}
