/*
 * Draws the block above the library's pages: title, actions, search field, the rooms behind the
 * library, product chips, folder picker, shelves and messages. The parts share no props for
 * library data. Each subscribes to the slice of the artifacts store it needs, and a press writes
 * back through `setPreferences`, so the chips here and the list below change together. The search
 * text is the exception: it belongs to the caller, comes in as `query` and goes out through
 * `onQuery`. The shelves stand here just while nothing narrows the library.
 */
import { useMemo, useState, type ReactNode } from 'react'
import { isArchivedItem, itemsInOrder, productFacets } from '../../chat-core/artifacts/browsing.ts'
import { artifactTemplate } from '../../chat-core/artifacts/document/templates.ts'
import { libraryErrorPlacement, needsArtifactsFolder, selectedFolder } from '../../chat-core/artifacts/state.ts'
import { disambiguateSpaceNames } from '../../chat-core/drive/spaces.ts'
import {
  ChipRow, ErrorLine, FilterChip, IconButton, PillButton, PrimaryPillButton, Row, SearchField, Text,
} from '../kit/index.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useArtifacts, useStores } from '../stores.tsx'
import { ArtifactShelf } from './ArtifactShelf.tsx'
import styles from './artifacts.module.css'
import { FolderPicker } from './FolderPicker.tsx'
import { useAgentConnection } from './useAgentConnection.ts'

/** What stands above the pages: what can be done with the library, and what narrows it. */
export function LibraryHeader({ query, onQuery, onOpen }: {
  /**
   * Held by the caller, because the same text must also filter the pages drawn under this header.
   */
  query: string
  onQuery: (query: string) => void
  onOpen: (fileId: string) => void
}) {
  const { artifacts } = useStores()
  // The store's error is split by place: this takes the `header` share, while the empty state of
  // the list takes the `empty` share.
  const error = useArtifacts(state => libraryErrorPlacement(state).header)
  // A product, a folder or a search text hides the shelves. The text is trimmed, so typing three
  // spaces leaves them standing. The hook is the left operand of `||` and must stay there: on the
  // right it would be skipped whenever a text is present, and the order of hooks would change
  // between renders.
  const isNarrowed = useArtifacts(state => state.preferences.product !== null || selectedFolder(state) !== null)
    || query.trim() !== ''
  // `agent.text` is drawn last in the header, with a module constant as its ref. React therefore
  // calls that ref when the element appears, not on each render; an inline function would scroll
  // the person back at every redraw.
  const agent = useAgentConnection()
  return (
    <>
      <SectionTitleBar title="Artifacts" />
      <div className={styles.header}>
        <Text as="p" size="secondary" tone="muted">
          Planer, design og interaktive sider. Lagret i Zelto Drive og tilgjengelig på tvers av AI-verktøyene dine.
        </Text>
        <Actions>
          <PillButton label="Koble til Kiro" disabled={agent.busy} onPress={() => void agent.connect()} />
        </Actions>
        <SearchField
          aria-label="Søk i artifacts"
          placeholder="Søk etter tittel, mappe eller rom"
          value={query}
          onChange={onQuery}
        />
        <Rooms />
        <ProductFacetChips />
        <FolderPicker />
        {!isNarrowed && <Shelves onOpen={onOpen} />}
        <ErrorLine text={error} onRetry={() => void artifacts.getState().refresh()} />
        {agent.text && <Text as="p" size="secondary" role="alert" ref={scrollIntoSight}>{agent.text}</Text>}
      </div>
    </>
  )
}

/** In a low window it stands far below the button that it answers. */
const scrollIntoSight = (element: HTMLElement | null) => element?.scrollIntoView({ block: 'nearest' })

/**
 * `children` lands between the new-page buttons and the folder button, which lets the header add
 * an action of its own without this row knowing about it.
 */
function Actions({ children }: { children: ReactNode }) {
  const { artifacts } = useStores()
  const isLoading = useArtifacts(state => state.loading)
  const view = useArtifacts(state => state.preferences.view)
  const archived = useArtifacts(state => state.preferences.archived)
  const items = useArtifacts(state => state.items)
  // Counted over the unfiltered items, so the number in the label does not move with search,
  // product or folder. At 0 the button is left out.
  const archivedCount = useMemo(() => items.filter(isArchivedItem).length, [items])
  // Read once without subscribing, since these are actions and not values to draw. Each press
  // below hands `setPreferences` just the key it changes.
  const { refresh, setPreferences } = artifacts.getState()
  return (
    <Row wrap gap="sm">
      <PillButton icon="refresh" label="Oppdater" disabled={isLoading} onPress={() => void refresh()} />
      <div className={styles.toggle} role="group" aria-label="Visning">
        <IconButton
          icon="documents"
          label="Vis som liste"
          selected={view === 'list'}
          onPress={() => setPreferences({ view: 'list' })}
        />
        <IconButton
          icon="grid"
          label="Vis som kort"
          selected={view === 'cards'}
          onPress={() => setPreferences({ view: 'cards' })}
        />
      </div>
      {archivedCount > 0 && (
        <PillButton
          icon="archive"
          label={archived ? 'Skjul arkiverte' : `Vis arkiverte (${archivedCount})`}
          accessibilityLabel={archived ? 'Skjul arkiverte sider' : `Vis ${archivedCount} arkiverte sider`}
          onPress={() => setPreferences({ archived: !archived })}
        />
      )}
      <NewPage />
      {children}
      <NewFolder />
    </Row>
  )
}

/**
 * Pairs of button label and template kind. `as const` keeps the kinds as literal types, so
 * `artifactTemplate` is checked against them. A kind is also the React key of its button and must
 * not occur twice.
 */
const templates = [['Ny plan', 'plan'], ['Nytt design', 'html'], ['Nytt dokument', 'markdown']] as const

function NewPage() {
  // The stores are read with `getState()` inside the press handlers. The new page thus starts in
  // the folder that is selected at that moment, or with null when none is, and this component
  // needs no redraw when the selection changes.
  const { artifactGenerator, artifactWriting, artifacts } = useStores()
  return (
    <>
      <PrimaryPillButton label="Lag med AI" onPress={() => artifactGenerator.getState().open()} />
      {templates.map(([label, kind]) => (
        <PillButton
          key={kind}
          label={label}
          onPress={() => artifactWriting.getState().begin(artifactTemplate(kind), { folder: selectedFolder(artifacts.getState()) })}
        />
      ))}
    </>
  )
}

/**
 * Offers to make the missing folder, and takes itself away once the folder exists and the work is
 * over.
 */
function NewFolder() {
  const { artifacts } = useStores()
  const isMissing = useArtifacts(needsArtifactsFolder)
  // Keeps the button on screen while `create` runs. `needsArtifactsFolder` may turn false before
  // the refresh has ended, and without this flag the button would vanish in the middle of its own
  // work.
  const [busy, setBusy] = useState(false)
  async function create() {
    setBusy(true)
    const { ensureFolder, refresh } = artifacts.getState()
    // The library is read again just when `ensureFolder` reports success. On a falsy answer the
    // refresh is skipped and the button becomes pressable again.
    if (await ensureFolder()) await refresh()
    setBusy(false)
  }
  return (isMissing || busy) && (
    <PrimaryPillButton label="Opprett mappen «Artifacts»" busy={busy} onPress={() => void create()} />
  )
}

function Rooms() {
  const sources = useArtifacts(state => state.sources)
  // With one room, or none, there is nothing to tell apart, so the line is dropped.
  if (sources.length < 2) return null
  const spaces = sources.map(({ space }) => space)
  // Gives a lookup from `space_id` to the name to show. It gets the whole list at once because a
  // name can be ambiguous only in relation to the others.
  const names = disambiguateSpaceNames(spaces)
  return (
    <Text as="p" size="meta" tone="muted">
      Fra {spaces.length} rom: {spaces.map(space => names.get(space.space_id)).join(', ')}
    </Text>
  )
}

function ProductFacetChips() {
  const { artifacts } = useStores()
  const items = useArtifacts(state => state.items)
  const chosen = useArtifacts(state => state.preferences.product)
  // Built from the whole library, like the count on «Alle», so the numbers stay put while the
  // person searches or changes folder.
  const facets = useMemo(() => productFacets(items), [items])
  // A choice of another day must be possible to take back.
  if (facets.length < 2 && !chosen) return null
  // Null stands for no product filter, the same value that the «Alle» chip carries as its key.
  const choose = (product: string | null) => artifacts.getState().setPreferences({ product })
  // A press on the selected chip clears the choice: with `chosen` equal to the chip's key, null is
  // written instead. «Alle» has null as key, so pressing it writes null either way. The spoken
  // label takes the singular at exactly 1: "1 side", but "0 sider" and "2 sider".
  const chip = (key: string | null, label: string, count: number) => (
    <FilterChip
      key={key}
      size="sm"
      label={label}
      count={count}
      selected={key === chosen}
      accessibilityLabel={`${label}, ${count} ${count === 1 ? 'side' : 'sider'}${key === chosen ? ', valgt' : ''}`}
      onPress={() => choose(key === chosen ? null : key)}
    />
  )
  return (
    <ChipRow>
      {chip(null, 'Alle', items.length)}
      {facets.map(({ key, label, count }) => chip(key, label, count))}
    </ChipRow>
  )
}

function Shelves({ onOpen }: { onOpen: (fileId: string) => void }) {
  const items = useArtifacts(state => state.items)
  const pinned = useArtifacts(state => state.preferences.pinned)
  const recent = useArtifacts(state => state.preferences.recent)
  // `pinned` and `recent` are lists of their own in the preferences, matched here against the
  // loaded items. The memo spares that work when something else redraws the header.
  const shelves = useMemo(
    () => [
      { title: 'Festet', items: itemsInOrder(items, pinned) },
      { title: 'Sist åpnet', items: itemsInOrder(items, recent) },
    ],
    [items, pinned, recent],
  )
  // An empty shelf yields false, which React draws as nothing. The title is the key, so two
  // shelves must not share one.
  return shelves.map(shelf => shelf.items.length > 0 && <ArtifactShelf key={shelf.title} {...shelf} onOpen={onOpen} />)
}
