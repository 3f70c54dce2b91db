/*
 * Shows the company choice of a screen as a button and opens the picker with the very request it
 * got as props. The picker answers through the callbacks in that request, so no choice is kept
 * here. A narrowed choice gets a second button that resets it without the picker.
 */
import { companyFilterLabel, isNarrowed } from '../../chat-core/shell/companies.ts'
import type { CompanyRequest } from '../../chat-core/shell/shell.ts'
import { Icon } from '../icons/index.ts'
import { classes, Pressable, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './CompanyFilterButton.module.css'

/** Says which company a screen shows, and leads to the others. */
export function CompanyFilterButton(request: CompanyRequest) {
  const { shell } = useStores()
  const companies = useChat(state => state.companies)
  const home = useChat(state => state.company)
  const label = companyFilterLabel(request, companies, home)
  if (!label) return null
  const narrowed = isNarrowed(request, companies)
  // Somebody with a single company has no other home to pick, so the button then stays as a
  // disabled label without arrow or hint.
  const hasChoice = request.mode !== 'home' || companies.length > 1
  // The modes express "all" differently: `multi` lists every slug, while `filter` is cleared with
  // the empty slug. In `home` mode this does nothing.
  const showAll = () =>
    request.mode === 'multi'
      ? request.onValues(companies.map(({ slug }) => slug))
      : request.mode === 'filter' && request.onSelect('')
  return (
    <div className={classes(styles.button, narrowed && styles.narrowed)}>
      <Pressable
        className={styles.main}
        aria-label={`Selskap: ${label}`}
        aria-haspopup={hasChoice ? 'dialog' : undefined}
        hint={hasChoice ? hints[request.mode] : undefined}
        disabled={!hasChoice}
        onPress={() => shell.getState().show({ kind: 'companyPicker', request })}
      >
        <Icon name="company" size={18} />
        <Text lines={1} className={styles.label}>{label}</Text>
        {hasChoice && <Icon name="chevron-down" size={16} />}
      </Pressable>
      {narrowed && (
        <Pressable
          className={styles.clear}
          aria-label="Vis alle selskaper"
          title="Vis alle selskaper"
          onPress={showAll}
        >
          <Icon name="close" size={16} />
        </Pressable>
      )}
    </div>
  )
}

const hints = {
  multi: 'Velg hvilke selskaper du vil se.',
  filter: 'Velg hvilket selskap listen viser.',
  home: 'Velg et annet selskap.',
}
