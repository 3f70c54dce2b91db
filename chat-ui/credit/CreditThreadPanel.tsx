import { useStore } from 'zustand'
import { cardKey } from '../../chat-core/cards/linkCards.ts'
import { creditThreadLines, creditThreadMore, creditThreadNotice } from '../../chat-core/credit/thread.ts'
import { CardEyebrow, CardNote } from '../cards/pieces.tsx'
import { useBegun } from '../cards/useBegun.ts'
import { Column, Spinner, Text } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import { CardToggle } from './CardToggle.tsx'
import styles from './credit.module.css'

const SHOWN = 5

/** All that has gone between the company and the customer. */
export function CreditThreadPanel({ company, customerNo }: { company: string; customerNo: string }) {
  const { credit } = useStores()
  const [isOpen, setIsOpen] = useBegun('thread', false)
  const card = useStore(credit, state => state.threads[cardKey(company, customerNo)])
  if (!company) return null
  const { thread, isLoading, hasFailed } = card ?? {}
  const more = thread && creditThreadMore(thread, Math.min(SHOWN, thread.items?.length ?? 0))
  const notice = thread && creditThreadNotice(thread)
  return (
    <Column gap={10}>
      <CardToggle
        isOpen={isOpen}
        title={isOpen ? 'Skjul kredittråden' : 'Kredittråden'}
        label={isOpen ? 'Skjul kredittråden' : 'Vis kredittråden'}
        hint={thread && `${thread.total ?? 0} hendelser`}
        onPress={() => {
          setIsOpen(!isOpen)
          if (!isOpen && (!thread || hasFailed)) void credit.getState().loadThread(company, customerNo)
        }}
      />
      {isOpen && (
        <>
          <CardEyebrow text="Alt vi har sagt, og alt som kom tilbake" />
          {isLoading && !thread && <Spinner size={16} />}
          {hasFailed && <CardNote tone="warn" text="Kunne ikke hente kredittråden. Prøv igjen." />}
          {thread && (
            <ul className={styles.lines}>
              {creditThreadLines(thread, SHOWN).map((line, index) => <li key={index}>{line}</li>)}
            </ul>
          )}
          {more && <Text as="p" size="meta" tone="muted">{more} i /kredittkontroll</Text>}
          {notice && <CardNote tone="warn" text={notice} />}
        </>
      )}
    </Column>
  )
}
