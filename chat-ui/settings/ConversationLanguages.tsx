import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { findRow } from '../../chat-core/chat/rows.ts'
import { isSecureConversation } from '../../chat-core/secure/conversations.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { settingsOf, type TranslationSettings } from '../../chat-core/translation/translations.ts'
import { ErrorLine, Sheet, SheetItem, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './conversationSettings.module.css'
import { useRowAction } from './rows.tsx'

const title = 'Språk og oversettelse'

const sides = {
  translateTo: {
    label: 'Jeg leser på', icon: '🌍',
    hint: 'Meldinger fra andre får en oversettelse under seg',
    off: 'Meldingene vises slik de er skrevet',
  },
  translateSendTo: {
    label: 'Jeg skriver på', icon: 'compose',
    hint: 'Skrivefeltet tilbyr å oversette før du sender',
    off: 'Meldingene sendes slik du skriver dem',
  },
} as const satisfies Record<keyof TranslationSettings, unknown>

type Side = keyof typeof sides

/** The languages in which I read and write one conversation. */
export function ConversationLanguageMenu({ conversation: ref, anchor, onClose }: OverlayProps<'conversationLanguages'>) {
  const { translations } = useStores()
  const conversation = useChat(state => findRow(state.conversations, ref))
  const languages = useStore(translations, state => state.languages)
  const [choosing, setChoosing] = useState<Side | null>(null)
  const { error, run } = useRowAction(conversation?.display_title || conversation?.title || 'Samtalen', 'Kunne ikke endre språket')
  useEffect(() => void translations.getState().loadLanguages(), [translations])
  if (!conversation) return null

  if (isSecureConversation(conversation)) {
    return (
      <Sheet
        role="dialog"
        title={title}
        accessibilityLabel="Oversettelse er ikke mulig i en kryptert samtale"
        anchor={anchor}
        onClose={onClose}
      >
        <div className={styles.texts}>
          <p>🔒 En kryptert samtale kan ikke oversettes.</p>
          <Text as="p" tone="muted">
            Meldingene finnes bare på enhetene deres — serveren har aldri teksten, og har derfor ingenting å oversette.
          </Text>
        </div>
      </Sheet>
    )
  }

  const settings = settingsOf(conversation)
  const nameOf = (code: string | null) =>
    code ? (languages.find(language => language.code === code)?.name ?? code) : 'Av'

  function choose(side: Side, language: string | null) {
    setChoosing(null)
    const { setReadLanguage, setSendLanguage } = translations.getState()
    void run(async () => {
      await (side === 'translateTo' ? setReadLanguage : setSendLanguage)(ref, language)
      onClose()
    })
  }
  if (choosing) {
    const { label, off } = sides[choosing]
    const current = settings[choosing]
    return (
      <Sheet
        key={choosing}
        role="menu"
        title={label}
        accessibilityLabel="Velg språk"
        anchor={anchor}
        onClose={() => setChoosing(null)}
      >
        <div className={styles.languages}>
          <SheetItem label="Av" hint={off} chosen={current === null} onPress={() => choose(choosing, null)} />
          {languages.map(({ code, name }) => (
            <SheetItem key={code} label={name} chosen={code === current} onPress={() => choose(choosing, code)} />
          ))}
        </div>
      </Sheet>
    )
  }
  return (
    <Sheet role="menu" title={title} accessibilityLabel={`${title} for samtalen`} anchor={anchor} onClose={onClose}>
      {(Object.keys(sides) as Side[]).map(side => (
        <SheetItem
          key={side}
          icon={sides[side].icon}
          label={`${sides[side].label}: ${nameOf(settings[side])}`}
          hint={sides[side].hint}
          chevron
          onPress={() => setChoosing(side)}
        />
      ))}
      <ErrorLine text={error} />
    </Sheet>
  )
}
