/*
 * Draws the news list in one scroll area: header, choice of companies, topic chips, error line,
 * posts and the end with its button for more. The followed companies come down as a prop; the rest
 * is read from the stores by the part that needs it. Presses call store actions and nothing is
 * returned to the components, which redraw when the state they select changes. Loading, error and
 * an empty list are told apart, so that the empty text doesn't show while posts are on their way.
 */
import { Fragment, useMemo, useRef } from 'react'
import { useStore } from 'zustand'
import { feedListRows } from '../../chat-core/feed/posts.ts'
import { feedTagLabel } from '../../chat-core/feed/tags.ts'
import {
  ErrorLine, FilterChip, MenuButton, Middle, PillButton, PrimaryPillButton, Row, ScrollArea, Spinner, splitWidth, Text,
  TextButton, usePlaceKept, useStill, useWindowSize,
} from '../kit/index.ts'
import { CompanyFilterButton } from '../shell/CompanyFilterButton.tsx'
import { useChat, useFeed, useStores } from '../stores.tsx'
import { useToday } from '../useToday.ts'
import styles from './feed.module.css'
import { PostCard } from './PostCard.tsx'

type FollowedProps = { followed: readonly string[] }

export function FeedList({ followed }: FollowedProps) {
  const scroller = useRef<HTMLDivElement>(null)
  const adoption = useChat(state => state.adoption)
  // Sorting makes the key depend on which companies are followed and not on their order: b,a and
  // a,b both end in "a,b".
  usePlaceKept(scroller, 'news', `${adoption} ${followed.toSorted().join()}`)
  return (
    <ScrollArea ref={scroller} className={styles.scroller}>
      <div className={styles.column}>
        <Header followed={followed} />
        <CompanyChoice followed={followed} />
        <FeedTopicFilter />
        <Failure />
        <Posts followed={followed} />
        <End />
      </div>
    </ScrollArea>
  )
}

function Header({ followed }: FollowedProps) {
  const { feed, shell } = useStores()
  const { width } = useWindowSize()
  const isLoading = useFeed(state => state.loading)
  // Read without a subscription, since these are actions to call and not state to draw.
  const { refresh, startPost } = feed.getState()
  return (
    <header className={styles.header}>
      {width < splitWidth && <MenuButton onPress={() => shell.getState().show({ kind: 'drawer' })} />}
      <div className={styles.title}>
        <Text as="h1" size="pageTitle">Zuriruruz</Text>
        <Text as="p" size="secondary" tone="muted">
          Det som skjer. {followed.length > 1 ? 'På tvers av selskapene du følger.' : 'I selskapet ditt.'}
        </Text>
      </div>
      <div className={styles.buttons}>
        <PrimaryPillButton label="Nytt innlegg" disabled={followed.length === 0} onPress={startPost} />
        {/* Not switched off while it works, or the focus would go elsewhere. */}
        <PillButton label="Oppdater" aria-disabled={isLoading} onPress={() => void refresh()} />
      </div>
    </header>
  )
}

function CompanyChoice({ followed }: FollowedProps) {
  // A choice goes to newsSelection and not to the feed. It comes back from above as a new followed
  // list, which FeedScreen works out from the selection.
  const { newsSelection } = useStores()
  const error = useStore(newsSelection, state => state.error)
  return (
    <div className={styles.companies}>
      <CompanyFilterButton
        mode="multi"
        values={followed}
        title="Vis nyheter fra"
        hint="Kryss av selskapene du vil følge. Innleggene kommer i én liste."
        onValues={companies => void newsSelection.getState().choose(companies)}
      />
      <ErrorLine text={error} />
    </div>
  )
}

function FeedTopicFilter() {
  const { feed } = useStores()
  const vocabulary = useFeed(state => state.vocabulary)
  const active = useFeed(state => state.tags)
  const { showAllTags, toggleTag } = feed.getState()
  // A topic can be active without being in the vocabulary. It gets a chip with count 0, or there
  // would be a filter at work that can't be seen or switched off by itself. With vocabulary [a, b]
  // and active [b, c], the chips are a, b and c, with b and c selected.
  const others = active.filter(tag => !vocabulary.some(entry => entry.tag === tag)).map(tag => ({ tag, count: 0 }))
  if (vocabulary.length === 0 && others.length === 0) return null
  return (
    <Row wrap gap={6} role="group" aria-label="Emner">
      <Text size="label" tone="faint">EMNER</Text>
      {[...vocabulary, ...others].map(entry => (
        <FilterChip
          key={entry.tag}
          size="sm"
          label={feedTagLabel(entry)}
          count={entry.count}
          selected={active.includes(entry.tag)}
          onPress={() => void toggleTag(entry.tag)}
        />
      ))}
      {active.length > 0 && (
        <TextButton aria-label="Vis alle emner" onPress={() => void showAllTags()}>Vis alle</TextButton>
      )}
    </Row>
  )
}

function Failure() {
  const { feed } = useStores()
  const error = useFeed(state => state.error)
  const isLoading = useFeed(state => state.loading)
  // The retry is left to the store, which knows what failed; the same loading flag as in the
  // header marks the line as busy.
  return <ErrorLine text={error} busy={isLoading} onRetry={() => void feed.getState().retry()} />
}

function Posts({ followed }: FollowedProps) {
  const posts = useStill(useFeed(state => state.posts))
  // An empty list counts as none only when nothing is loading and nothing failed. The selector
  // gives a boolean, so this one causes a redraw only when the answer turns.
  const hasNone = useFeed(state => !state.loading && !state.error && state.posts.length === 0)
  const isNarrowed = useFeed(state => state.tags.length > 0)
  const companies = useChat(state => state.companies)
  const today = useToday()
  // The day is an input too, so the rows are built again when the date changes, even if the posts
  // are the same.
  const rows = useMemo(() => feedListRows(posts, today), [posts, today])
  // Stands below the hooks, which must run in the same order at each render, and above the empty
  // text, which would otherwise invite someone without a company to write the first post.
  if (followed.length === 0) return <Middle>Velg minst ett selskap for å se Zuriruruz.</Middle>
  if (hasNone) {
    return (
      <Middle>
        <Text as="h2" size="sectionTitle">{isNarrowed ? 'Ingen innlegg med dette emnet' : 'Her kommer firmanytt'}</Text>
        <p>
          {isNarrowed
            ? 'Prøv et annet emne, eller vis alle.'
            : 'Ingen innlegg ennå. Skriv det første med Nytt innlegg.'}
        </p>
      </Middle>
    )
  }
  // Falls back to the slug when the company isn't in the list. The result is a plain string, so
  // the memo of PostCard can compare it by value.
  const nameOf = (slug: string) => companies.find(company => company.slug === slug)?.name ?? slug
  return (
    <section className={styles.posts} aria-label="Innlegg">
      {rows.map(row => (
        <Fragment key={row.key}>
          {row.kind === 'heading'
            ? <Text as="h2" size="label" tone="faint" className={styles.date}>{row.label}</Text>
            : <PostCard post={row.post} companyName={followed.length > 1 ? nameOf(row.post.company_slug) : ''} />}
        </Fragment>
      ))}
    </section>
  )
}

function End() {
  const { feed } = useStores()
  const isLoading = useFeed(state => state.loading)
  // Null cursors mean that there is nothing more to fetch. The button also needs at least one
  // post, so it never stands below the empty text.
  const hasMore = useFeed(state => state.cursors !== null && state.posts.length > 0)
  // The first load shows the spinner alone, and a later one shows it together with the button.
  if (!isLoading && !hasMore) return null
  return (
    <div className={styles.end}>
      {isLoading && <Spinner size={24} label="Henter Zuriruruz" />}
      {/* Stays while it works, so that whoever reads by keyboard keeps their place. */}
      {hasMore && (
        <PillButton label="Vis flere innlegg" aria-disabled={isLoading} onPress={() => void feed.getState().loadMore()} />
      )}
    </div>
  )
}
