/*
 * Runs one dialog for three kinds of request: `home` sets the company in the chat store, `filter`
 * hands one slug to the caller, and `multi` collects slugs and hands them over on closing.
 * `useRows` turns companies and conversations into rows, `CompanyRow` draws them, and a press
 * comes back to `choose`. The empty slug stands for all companies. Focus, scrolling and arrow keys
 * find the rows through their attributes in the DOM.
 */
import { useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react'
import { errorText } from '../../chat-core/api/errorText.ts'
import { DIRECT } from '../../chat-core/chat/rows.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { filterCompanies } from '../../chat-core/text/companies.ts'
import { inNorwegianOrder } from '../../chat-core/text/names.ts'
import { Icon } from '../icons/index.ts'
import { classes, CountBadge, Pressable, PrimaryPillButton, SearchField, Sheet, SheetItem, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './CompanyPicker.module.css'

/** `count`: its conversations, where they matter. */
type Row = { slug: string; name: string; unread?: number; count?: number }

const texts = {
  home: {
    title: 'Hjemmeselskap',
    hint: 'Nye samtaler og Nuvra havner her. Listen viser alle selskapene dine uansett.',
  },
  filter: {
    title: 'Vis samtaler fra',
    hint: 'Bare samtaler i selskapet du velger. Direktemeldinger ligger for seg.',
  },
  multi: { title: 'Vis samtaler fra', hint: '' },
}

/** The one dialog in which somebody chooses a company, or several. */
export function CompanyPicker({ request, onClose }: OverlayProps<'companyPicker'>) {
  const { chat, shell } = useStores()
  const { mode } = request
  const home = useChat(state => state.company)
  const companies = useChat(state => state.companies)
  const [query, setQuery] = useState('')
  const [unfolded, setUnfolded] = useState(false)
  // A draft that starts from the request. The caller hears of changes only in `close`, and later
  // changes to `request.values` don't reach it.
  const [values, setValues] = useState<readonly string[]>(mode === 'multi' ? request.values : [])
  // In `multi` mode this is the home company too, but no row is marked by it there.
  const current = mode === 'filter' ? request.value : home
  const { top, rows, folded } = useRows(request, query, current)
  const list = useRef<HTMLDivElement>(null)
  // The field appears from the seventh company on.
  const hasSearch = companies.length > 6
  // Scrolls before the first paint, so the list opens at the chosen row, or at its first button if
  // none is chosen. Focus goes there only without a search field, which otherwise takes it by
  // `autoFocus`.
  useLayoutEffect(() => {
    const row = list.current?.querySelector<HTMLElement>(chosenRow) ?? list.current?.querySelector('button')
    row?.scrollIntoView({ block: 'center' })
    if (!hasSearch) row?.focus()
  }, [hasSearch])

  /** Several companies count as chosen however the picker is left. */
  function close() {
    onClose()
    if (mode === 'multi') request.onValues([...values])
  }

  function choose(slug: string) {
    if (mode === 'multi') {
      const all = companies.map(company => company.slug)
      // The row for all companies is a toggle: with 2 of 5 chosen it selects all 5, with 5 of 5 it
      // clears them.
      if (!slug) return setValues(values.length < all.length ? all : [])
      // A new slug goes to the end, so `values` keeps the order of pressing, not that of the list.
      return setValues(values.includes(slug) ? values.filter(one => one !== slug) : [...values, slug])
    }
    onClose()
    if (mode === 'filter') request.onSelect(slug)
    else {
      // The dialog is already closed while this runs, so a failure goes to the chat store's
      // `error`.
      chat.getState().selectCompany(slug).catch((failure: unknown) =>
        chat.setState({ error: errorText(failure, 'Kunne ikke bytte hjemmeselskap. Prøv igjen.') }))
    }
  }

  const isChosen = (slug: string) => {
    if (mode !== 'multi') return slug === current
    // The row for all is ticked once as many are chosen as there are companies. The test for more
    // than zero keeps it unticked when there are no companies.
    return slug ? values.includes(slug) : values.length > 0 && values.length >= companies.length
  }
  const draw = (row: Row) => (
    <CompanyRow key={row.slug} row={row} multi={mode === 'multi'} chosen={isChosen(row.slug)} onPress={choose} />
  )
  // With `??`, a request can pass an empty hint to suppress the default one.
  const hint = request.hint ?? texts[mode].hint
  return (
    <Sheet dialog role="dialog" title={request.title ?? texts[mode].title} onClose={close}>
      <div onKeyDown={event => walkRows(event, list.current)}>
        {hint && <Text as="p" size="secondary" tone="muted" className={styles.hint}>{hint}</Text>}
        {hasSearch && (
          <SearchField
            placeholder="Søk etter selskap"
            aria-label="Søk etter selskap"
            autoFocus
            value={query}
            onChange={setQuery}
          />
        )}
        <div ref={list} className={styles.list} role="group" aria-label="Selskaper">
          {[...top, ...rows].map(draw)}
          {folded.length > 0 && (
            <Pressable
              className={styles.fold}
              aria-expanded={unfolded}
              data-company
              onPress={() => setUnfolded(!unfolded)}
            >
              {unfolded ? 'Skjul selskaper uten samtaler' : `Uten samtaler (${folded.length})`}
              <Icon name={unfolded ? 'chevron-up' : 'chevron-down'} size={16} />
            </Pressable>
          )}
          {unfolded && folded.map(draw)}
          {rows.length + top.length + folded.length === 0 && (
            <Text as="p" tone="muted" className={styles.nothing}>Ingen selskaper matcher «{query}».</Text>
          )}
        </div>
        {mode === 'multi' && (
          <div className={styles.foot}>
            <Text size="secondary" tone="muted" aria-live="polite">{countText(values.length)}</Text>
            <PrimaryPillButton label="Ferdig" onPress={close} />
          </div>
        )}
        {mode === 'home' && (
          <SheetItem
            icon="add-account"
            label="Opprett nytt firma"
            hint="Registrer firmaet ditt på Zelto med organisasjonsnummer"
            onPress={() => {
              // `onClose` is enough here, since `close` does more only in `multi` mode.
              onClose()
              shell.getState().show({ kind: 'createCompany' })
            }}
          />
        )}
      </div>
    </Sheet>
  )
}

/**
 * A row is a checkbox when several can be chosen, otherwise a toggle button. `chosenRow` looks for
 * exactly these two ARIA states and `walkRows` for `data-company`, so changes to the attributes
 * must be made there as well.
 */
function CompanyRow({ row: { slug, name, unread = 0, count }, multi, chosen, onPress }: {
  row: Row
  multi: boolean
  chosen: boolean
  onPress: (slug: string) => void
}) {
  return (
    <Pressable
      className={classes(styles.row, chosen && styles.chosen)}
      role={multi ? 'checkbox' : undefined}
      aria-checked={multi ? chosen : undefined}
      aria-pressed={multi ? undefined : chosen}
      data-company
      onPress={() => onPress(slug)}
    >
      {multi && <span className={styles.box}>{chosen && <Icon name="check" size={14} />}</span>}
      <span className={styles.texts}>
        <Text as="div" lines={1} weight={chosen ? '700' : undefined}>{name}</Text>
        {count !== undefined && (
          <Text as="div" size="meta" tone="muted">
            {count === 0 ? 'Ingen samtaler' : count === 1 ? '1 samtale' : `${count} samtaler`}
          </Text>
        )}
      </span>
      <CountBadge count={unread} />
      {chosen && !multi && <Icon name="check" size={18} />}
    </Pressable>
  )
}

/** `folded` are the companies in which there is nothing to see. */
function useRows(
  request: OverlayProps<'companyPicker'>['request'],
  query: string,
  current: string,
): { top: Row[]; rows: Row[]; folded: Row[] } {
  const { mode, allowAll = true } = request
  const companies = useChat(state => state.companies)
  const conversations = useChat(state => state.conversations)
  const unreadTotal = useChat(state => state.unreadTotal)
  return useMemo(() => {
    const counts = new Map<string, number>()
    const listed = conversations.filter(row => !row.archived)
    // Conversations without a slug are left out of the tally but stay in `listed`. With slugs a, a
    // and none, a gets 2 while the row for all shows 3.
    for (const { company_slug: slug } of listed) if (slug) counts.set(slug, (counts.get(slug) ?? 0) + 1)
    // If no company has a conversation, the counts stay undefined and the rows omit that line,
    // instead of each saying there are none.
    const hasCounts = mode === 'filter' && companies.some(({ slug }) => counts.has(slug))
    // `toSorted` copies, so the array in the store keeps its order. Search results are sorted by
    // name as well.
    const rows = (query.trim() ? filterCompanies(companies, query) : companies)
      .toSorted((a, b) => inNorwegianOrder(a.name, b.name))
      .map(({ slug, name, unread }): Row => ({
        slug,
        name,
        unread: mode === 'multi' ? undefined : unread,
        count: hasCounts ? (counts.get(slug) ?? 0) : undefined,
      }))
    // A search lists its matches flat, so that a company without conversations isn't hidden in the
    // fold.
    if (query.trim()) return { top: [], rows, folded: [] }

    const all: Row = { slug: '', name: 'Alle selskaper' }
    if (mode !== 'filter') return { top: mode === 'multi' && allowAll ? [all] : [], rows, folded: [] }
    const top = [
      { ...all, unread: unreadTotal, count: listed.length },
      { slug: DIRECT, name: 'Direktemeldinger', count: counts.get(DIRECT) ?? 0 },
    ]
    // The current choice counts as busy even when empty. In the fold it wouldn't be drawn at
    // first, and the dialog couldn't scroll to it on opening.
    const isBusy = ({ slug, unread }: Row) => counts.has(slug) || Boolean(unread) || slug === current
    // Without `allowAll`, the row for direct messages goes too.
    return { top: allowAll ? top : [], rows: rows.filter(isBusy), folded: rows.filter(row => !isBusy(row)) }
  }, [mode, allowAll, companies, conversations, unreadTotal, query, current])
}

/** Arrows walk the rows, from the search field too; Enter there takes the first, and typing goes on searching. */
function walkRows(event: KeyboardEvent<HTMLDivElement>, list: HTMLElement | null): void {
  // In document order. The fold button carries `data-company` as well, so the arrows stop there
  // too.
  const rows = [...(list?.querySelectorAll<HTMLElement>('[data-company]') ?? [])]
  const field = event.currentTarget.querySelector('input')
  const at = rows.indexOf(event.target as HTMLElement)
  const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
  if (step) {
    // From the search field, walking starts at the chosen row: if that is row 3, ArrowDown goes to
    // 4. With none chosen `from` is -1, and either arrow lands on row 0. The clamp below stops at
    // both ends instead of wrapping.
    const from = at < 0 ? rows.findIndex(row => row.matches(chosenRow)) : at
    const next = rows[Math.min(Math.max(0, from + step), rows.length - 1)]
    // `preventScroll` leaves the scrolling to the next line, which centres the row.
    next?.focus({ preventScroll: true })
    next?.scrollIntoView({ block: 'center' })
  } else if (event.key === 'Enter' && event.target === field && !event.nativeEvent.isComposing) {
    rows[0]?.click()
  } else if (at >= 0 && field && event.key.length === 1 && event.key !== ' ' && !event.ctrlKey && !event.metaKey) {
    // The key itself follows the focus into the field.
    return field.focus()
  } else return
  // Only the arrows and the handled Enter get here. Other keys have returned and keep their usual
  // effect.
  event.preventDefault()
  event.stopPropagation()
}

const chosenRow = '[aria-pressed=true], [aria-checked=true]'

const countText = (count: number) =>
  count === 0 ? 'Ingen selskaper valgt' : count === 1 ? '1 selskap valgt' : `${count} selskaper valgt`
