import { memo } from 'react'
import { parseRef } from '../../chat-core/api/refs.ts'
import type { Appearance, ConversationRef } from '../../chat-core/api/types.ts'
import { shownCompany } from '../../chat-core/shell/companies.ts'
import { ChipRow, PillButton } from '../kit/index.ts'
import { useOpenLink } from '../openLink.ts'
import { useStores } from '../stores.tsx'
import styles from './chips.module.css'

type QuickActionsProps = { conversation: ConversationRef; actions: Appearance['quick_actions'] }

/** What the owners of a group have put within reach: a text to begin with, a screen, or a link. */
export const QuickActions = memo(function QuickActions({ conversation, actions = [] }: QuickActionsProps) {
  const { chat, composer, shell } = useStores()
  const openLink = useOpenLink()
  function run({ kind, value }: (typeof actions)[number]) {
    if (kind === 'prompt') composer.getState().addPrompt(conversation, value)
    else if (kind === 'screen') openScreen(value)
    else void openLink(value)
  }
  function openScreen(slug: string) {
    const { company } = parseRef(conversation)
    const { companyFilter, setCompanyFilter, setTab } = shell.getState()
    // The page belongs to the group's company, which need not be the one whose pages are shown now.
    if (company !== shownCompany(companyFilter, chat.getState().company)) setCompanyFilter(company)
    setTab(`screen:${slug}`)
  }
  return actions.length > 0 && (
    <ChipRow>
      {actions.map(action => (
        <PillButton
          key={action.label + action.value}
          small
          className={styles.chip}
          label={action.label}
          onPress={() => run(action)}
        />
      ))}
    </ChipRow>
  )
})
