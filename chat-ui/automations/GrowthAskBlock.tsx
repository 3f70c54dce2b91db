/*
 * Takes a wish in free text, asks for a suggestion and applies it once the user agrees. The wish,
 * the suggestion, the error and the action under way live in a store of this block's own, apart
 * from the channel's settings. Asking fills in the suggestion, which brings up the buttons to use
 * or drop it, and after a successful apply the parent is told what changed.
 */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import type { GrowthSuggestion } from '../../chat-core/api/automations.ts'
import type { ConversationRef } from '../../chat-core/api/types.ts'
import { createGrowthWish } from '../../chat-core/automations/growthWish.ts'
import { ErrorLine, PillButton, PrimaryPillButton, Row, Text, TextArea } from '../kit/index.ts'
import { useStores } from '../stores.tsx'
import styles from './automations.module.css'
import { Note } from './SettingsBlock.tsx'

/** Lets people say in their own words what they want to see, and shows what that would change. */
export function GrowthAskBlock({ conversation, revision, onApplied }: {
  conversation: ConversationRef
  /**
   * The revision of the settings on screen. It goes along with the apply, so the change is tied to
   * the version the user was looking at.
   */
  revision: number
  onApplied: (changed: readonly string[]) => void
}) {
  const { chat } = useStores()
  // The store is kept between renders, so the wish and the suggestion survive them. Another
  // conversation gets a store of its own.
  const store = useMemo(() => createGrowthWish(chat, conversation), [chat, conversation])
  const { apply, ask, busy, drop, error, setWish, suggestion, wish } = useStore(store)
  // One action at a time, and a wish of spaces alone doesn't count: '  ' trims to '' and leaves
  // both ask buttons disabled.
  const canAsk = busy === '' && wish.trim() !== ''
  return (
    <div className={styles.ask}>
      <Text as="h4" size="label" tone="faint">SI HVA DU VIL SE</Text>
      <Note>
        Skriv det med egne ord. Du får et forslag med hva det ville gjort med dagens signaler — ingenting endres før du
        trykker.
      </Note>
      <TextArea
        aria-label="Si hva du vil se i denne kanalen"
        placeholder="Bare de store kundene som har sluttet å sende"
        readOnly={busy !== ''}
        value={wish}
        onChange={setWish}
      />
      <Row wrap gap="sm">
        <PrimaryPillButton label={busy === 'ask' ? 'Tenker …' : 'Foreslå'} disabled={!canAsk} onPress={() => void ask(false)} />
        <PillButton
          label={busy === 'share' ? 'Deler …' : 'Foreslå og del i kanalen'}
          disabled={!canAsk}
          onPress={() => void ask(true)}
        />
      </Row>
      <ErrorLine text={error} />
      <div role="status">{suggestion && <Suggestion suggestion={suggestion} />}</div>
      {suggestion && (
        <Row wrap gap="sm">
          <PrimaryPillButton
            label={busy === 'apply' ? 'Lagrer …' : 'Bruk denne'}
            disabled={busy !== '' || suggestion.changed.length === 0}
            onPress={async () => {
              // Without a result the parent isn't told and the block stays as the store left it.
              // An empty list would still be passed on, as it is truthy.
              const changed = await apply(revision)
              if (changed) onApplied(changed)
            }}
          />
          <PillButton label="Forkast" disabled={busy !== ''} onPress={drop} />
        </Row>
      )}
    </div>
  )
}

/**
 * An empty changed list gives the sentence that nothing would change, and the same condition
 * disables the apply button above.
 */
function Suggestion({ suggestion: { changed, preview, understood, unsupported } }: { suggestion: GrowthSuggestion }) {
  return (
    <div className={styles.suggestion}>
      {understood && <Text as="p" weight="600">«{understood}»</Text>}
      {preview.sentence && <p>{preview.sentence}</p>}
      {changed.length > 0 ? (
        <Lines title="DETTE ENDRES" lines={changed} />
      ) : (
        <p>Ingenting å endre — kanalen står allerede slik.</p>
      )}
      {preview.removed.length > 0 && (
        <Lines title="DISSE VILLE FALT UT" lines={preview.removed.map(one => `${one.name} · ${one.signal_label}`)} />
      )}
      {unsupported && <Text as="p" tone="danger">Dette lot seg ikke uttrykke: {unsupported}</Text>}
    </div>
  )
}

/**
 * The lines are plain text that may repeat, so their position serves as the key.
 */
const Lines = ({ title, lines }: { title: string; lines: readonly string[] }) => (
  <div>
    <Text as="h4" size="label" tone="faint">{title}</Text>
    {lines.map((line, index) => <p key={index}>{line}</p>)}
  </div>
)
