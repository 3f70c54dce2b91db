/*
 * Moves a conversation to another company in two presses of one button: the first fetches a
 * preview of what will follow along, the second carries out the move. Whether `preview` is set
 * decides which of the two a press does, and also whether the list of companies or the question is
 * drawn. Each attempt goes out under a key that is renewed whenever the choice starts over.
 * `useGuardedRun` supplies the busy state and the error text for both steps.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { ZeltoHttpError } from '../../chat-core/api/client.ts'
import { parseRef } from '../../chat-core/api/refs.ts'
import type { Conversation } from '../../chat-core/api/types.ts'
import { canMoveConversation, fetchMovePreview, type MovePreview } from '../../chat-core/chat/moving.ts'
import { samePlace } from '../../chat-core/shell/leading.ts'
import { visibleConversation } from '../../chat-core/shell/shell.ts'
import { foldCase } from '../../chat-core/text/fold.ts'
import { newUuid } from '../../chat-core/uuid.ts'
import { ErrorLine, PrimaryPillButton, ScrollArea, SearchField, SheetItem, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import styles from './dialogs.module.css'

type MoveConversationProps = {
  conversation: Conversation
  disabled: boolean
  /**
   * Hears of each change in the busy state, so that the parent can hold back its own controls
   * meanwhile.
   */
  onBusy: (busy: boolean) => void
  onMoved: () => void
}

/** Takes a group with all that is in it to another company. Only administrators of the workspace see it. */
export function MoveConversation(props: MoveConversationProps) {
  const isAdmin = useStore(useStores().capabilities, state => state.admin === true)
  // The state and hooks of the move live in `Move`, which is mounted only for those who may use
  // it.
  return canMoveConversation(isAdmin, props.conversation) && <Move {...props} />
}

function Move({ conversation, disabled, onBusy, onMoved }: MoveConversationProps) {
  const { chat, composer, moving, notices, shell } = useStores()
  const companies = useChat(state => state.companies)
  const [isOpen, setIsOpen] = useState(false)
  const [query, setQuery] = useState('')
  const [target, setTarget] = useState('')
  const [preview, setPreview] = useState<MovePreview | null>(null)
  /** The same for every try of one move, so that it happens once. */
  const [key, setKey] = useState(newUuid)
  const { busy, error, run, clear } = useGuardedRun('Kunne ikke flytte samtalen.')
  useEffect(() => onBusy(busy), [busy, onBusy])

  const ref = conversation.conversation_id
  const source = parseRef(ref).company
  // Falls back to the slug for a company that isn't in my list.
  const nameOf = (slug: string) => companies.find(company => company.slug === slug)?.name ?? slug
  const wanted = foldCase(query.trim())
  // Leaves out the company the conversation is in already, and the slug 'direct', which is no
  // target for a move. Name and slug are both searched, and an empty query keeps the rest.
  const targets = companies.filter(({ slug, name }) =>
    slug !== source && slug !== 'direct' && foldCase(`${name} ${slug}`).includes(wanted))

  // Goes back to choosing. The target stays chosen, but its preview, key and error go, so the next
  // press has to fetch a new preview before anything can be moved.
  function reset() {
    setPreview(null)
    setKey(newUuid())
    clear()
  }
  const press = () => run(async isCurrent => {
    // First press: only look. The button turns into the confirmation once the preview is set.
    if (!preview) {
      const answer = await fetchMovePreview(chat.getState().client, ref, target)
      if (isCurrent()) setPreview(answer)
      return
    }
    try {
      // `samePlace` is called before the move is awaited, so it starts from where the user is at
      // the press.
      const moved = await moving.moveConversation(ref, target, key, samePlace({ chat, composer, shell }))
      if (!moved || !isCurrent()) return
      // If the moved conversation is the one on screen, the company filter follows it to the
      // target. Otherwise the user stays where they are and a notice tells of the move.
      if (visibleConversation({ chat, shell }) === moved) shell.getState().setCompanyFilter(target)
      else {
        const text = `«${conversation.title || 'Samtalen'}» er flyttet til ${nameOf(target)}.`
        notices.getState().show({ key: `moved ${moved}`, text, tone: 'info', retrying: false })
      }
      onMoved()
    } catch (failure) {
      // With this code the attempt is over: a new try needs a new preview and a new key. Other
      // failures, such as a lost connection, keep both, so pressing again repeats the same move
      // under the same key.
      if (failure instanceof ZeltoHttpError && failure.code === 'chat_move_failed') {
        setPreview(null)
        setKey(newUuid())
      }
      // Thrown on, because `run` must see the failure for its error to be shown.
      throw failure
    }
  })

  return (
    <div>
      <SheetItem
        icon="↗"
        label="Flytt til annet firma"
        hint="Kun superadmin"
        disabled={busy || disabled}
        onPress={() => {
          // Opening and closing both start the choice over; the target and the search text are
          // kept.
          setIsOpen(!isOpen)
          reset()
        }}
      />
      {isOpen && (
        <div className={styles.moveBody}>
          <Text as="p" size="secondary" tone="muted">Fra: {conversation.company_name || nameOf(source)}</Text>
          {preview ? (
            <>
              <Text as="p" weight="600">Flytt «{conversation.title || 'samtalen'}» til {nameOf(target)}?</Text>
              <Text as="p" size="secondary">
                {preview.message_count} meldinger og {preview.member_count} deltakere følger med. Historikk, filer og
                lesestatus beholdes. Deltakerne får ingen nye firmatilganger.
              </Text>
              {preview.revokes_invite && (
                <Text as="p" size="secondary">
                  Eksisterende invitasjonslenke deaktiveres. Du kan lage en ny etter flyttingen.
                </Text>
              )}
              <SheetItem label="Velg et annet firma" disabled={busy} onPress={reset} />
            </>
          ) : (
            <>
              <SearchField
                aria-label="Søk etter målfirma"
                placeholder="Søk etter firma"
                readOnly={busy}
                value={query}
                onChange={setQuery}
              />
              <ScrollArea className={styles.people} shows={query}>
                {targets.map(({ slug, name }) => (
                  <SheetItem
                    key={slug}
                    label={name}
                    chosen={slug === target}
                    disabled={busy}
                    onPress={() => {
                      // A key belongs to one target, so choosing a company also renews it.
                      setTarget(slug)
                      reset()
                    }}
                  />
                ))}
                {targets.length === 0 && <Text as="p" tone="muted" className={styles.note}>Ingen andre firmaer funnet.</Text>}
              </ScrollArea>
            </>
          )}
          <ErrorLine text={error} />
          <PrimaryPillButton
            aria-label={preview ? 'Bekreft flytting' : 'Kontroller flytting'}
            label={preview ? (busy ? 'Flytter…' : 'Bekreft flytting') : busy ? 'Kontrollerer…' : 'Kontroller flytting'}
            disabled={!target || busy || disabled}
            onPress={press}
          />
        </div>
      )}
    </div>
  )
}
