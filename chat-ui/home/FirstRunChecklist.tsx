/*
 * Greets a new user and lists three steps, each with a button that opens an overlay through the
 * shell store. The texts follow the chat store: once a company is chosen, the first step is ticked
 * and its hint and button change. The steps are data, drawn by one loop.
 */
import type { Overlay } from '../../chat-core/shell/shell.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { Icon } from '../icons/index.ts'
import { classes, PillButton, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './FirstRunChecklist.module.css'
import { HomeFooter } from './HomeFooter.tsx'

/**
 * `done` is set for the choice of company alone; a step without it shows its number and never a
 * tick. `opens` is handed unchanged to the shell's `show`.
 */
type Step = { label: string; hint: string; done?: boolean; action: string; opens: Overlay }

/** Three steps for somebody whose conversations have never had a message. */
export function FirstRunChecklist() {
  const { shell } = useStores()
  const name = useChat(state => displayNameFromEmail(state.me))
  // Decides whether the first step keeps its button. With a chosen company and only one to choose
  // from there is nothing to change to, so the button goes; with two it stays and says 'Bytt'.
  // Without a chosen company it is there whatever the count.
  const count = useChat(state => state.companies.length)
  // Undefined when no company in the list has the chosen slug, for instance while the list is
  // empty. The step then counts as not done, and the subtitle leaves the name out.
  const company = useChat(state => state.companies.find(({ slug }) => slug === state.company)?.name)
  // The order counts: the index gives the number shown, and the rule for hiding the button applies
  // to index 0. A step put in front of the choice of company would take over that rule.
  const steps: Step[] = [
    {
      label: 'Velg selskap',
      hint: company ? `${company} er valgt` : 'Hvilket selskap denne appen jobber i',
      done: Boolean(company),
      action: company ? 'Bytt' : 'Velg',
      opens: { kind: 'companyPicker', request: { mode: 'home' } },
    },
    {
      label: 'Inviter en kollega',
      hint: 'Del en lenke, eller la dem skanne koden',
      action: 'Inviter',
      opens: { kind: 'invite' },
    },
    {
      label: 'Skriv den første meldingen',
      hint: 'Til en kollega, eller til Lagrede meldinger',
      action: 'Ny melding',
      opens: { kind: 'newMessage' },
    },
  ]
  return (
    <>
      <header>
        <Text as="h1" size="pageTitle">{name ? `Hei, ${name}.` : 'Hei.'}</Text>
        <Text as="p" tone="muted">Tre steg, så er Zelto Chat i gang{company && ` for ${company}`}.</Text>
      </header>
      <ol className={styles.steps}>
        {steps.map(({ label, hint, done, action, opens }, index) => (
          <li key={label} className={styles.step}>
            {done ? (
              <span className={classes(styles.number, styles.done)} role="img" aria-label="Gjort">
                <Icon name="check" size={16} />
              </span>
            ) : <span className={styles.number}>{index + 1}</span>}
            <div className={styles.texts}>
              <Text as="div" weight="600">{label}</Text>
              <Text as="div" size="secondary" tone="muted">{hint}</Text>
            </div>
            {(index > 0 || !company || count > 1) && (
              <PillButton
                small
                label={action}
                accessibilityLabel={`${action}: ${label}`}
                onPress={() => shell.getState().show(opens)}
              />
            )}
          </li>
        ))}
      </ol>
      <HomeFooter isFirstRun />
    </>
  )
}
