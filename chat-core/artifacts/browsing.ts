/** Which pages the library shows, for what somebody looks for and has chosen. */
import { foldCase } from '../text/fold.ts'
import { inNorwegianOrder } from '../text/names.ts'
import { productLabel, productOfPath } from './document/products.ts'
import { artifactItemTitle } from './items.ts'
import { hasArchiveFolder } from './library/rules.ts'
import type { LibraryItem } from './library/walk.ts'

/** Pages that lie below no product and no module. */
const UNSORTED = 'unsorted'

export const productKeyOf = ({ path }: LibraryItem): string => productOfPath(path) ?? UNSORTED

export const productLabelOf = (key: string): string => (key === UNSORTED ? 'Trenger organisering' : productLabel(key))

export const isArchivedItem = ({ path }: LibraryItem): boolean => hasArchiveFolder(path)

export type ProductFacet = { key: string; label: string; count: number }

/** The largest first, and what needs sorting last. */
export function productFacets(items: readonly LibraryItem[]): ProductFacet[] {
  const counts = new Map<string, number>()
  for (const item of items) {
    const { product } = factsOf(item)
    counts.set(product, (counts.get(product) ?? 0) + 1)
  }
  return [...counts]
    .map(([key, count]) => ({ key, count, label: productLabelOf(key) }))
    .sort((a, b) =>
      Number(a.key === UNSORTED) - Number(b.key === UNSORTED) || b.count - a.count || inNorwegianOrder(a.label, b.label))
}

export type LibraryFilter = {
  query: string
  /** A product's key. */
  product: string | null
  /** Only pages that lie in this very folder. */
  folderId?: string | null
  pinned: readonly string[]
  archived: boolean
}

/** A search looks everywhere. Without one, pinned pages come first. */
export function filterLibraryItems(items: readonly LibraryItem[], filter: LibraryFilter): LibraryItem[] {
  const query = foldCase(filter.query.trim())
  if (query) {
    const ranks: LibraryItem[][] = [[], [], []]
    for (const item of items) {
      const { text, title } = factsOf(item)
      if (text.includes(query)) ranks[title.startsWith(query) ? 0 : title.includes(query) ? 1 : 2]!.push(item)
    }
    return ranks.flat()
  }
  const { product, folderId, archived } = filter
  const pinned = new Set(filter.pinned)
  const shown = items.filter(item =>
    (!folderId || item.folder.folder_id === folderId)
    && (!product || factsOf(item).product === product)
    && (archived || folderId || !isArchivedItem(item)))
  const isPinned = ({ file }: LibraryItem) => pinned.has(file.file_id)
  return [...shown.filter(isPinned), ...shown.filter(item => !isPinned(item))]
}

/** The listed pages with these ids, in the order of the ids. */
export function itemsInOrder(items: readonly LibraryItem[], ids: readonly string[]): LibraryItem[] {
  if (ids.length === 0) return []
  const wanted = new Set(ids)
  const found = new Map(items.filter(({ file }) => wanted.has(file.file_id)).map(item => [item.file.file_id, item]))
  return ids.map(id => found.get(id)).filter(item => item !== undefined)
}

export const cardColumns = (view: string, windowWidth: number): number => (view === 'cards' && windowWidth >= 640 ? 2 : 1)

type Facts = { title: string; text: string; product: string }

/** Worked out once for each page: a search asks at every key. */
const known = new WeakMap<LibraryItem, Facts>()

function factsOf(item: LibraryItem): Facts {
  const facts = known.get(item) ?? readFacts(item)
  known.set(item, facts)
  return facts
}

function readFacts(item: LibraryItem): Facts {
  const title = artifactItemTitle(item)
  const product = productKeyOf(item)
  const label = product === UNSORTED ? '' : productLabelOf(product)
  return { title: foldCase(title), text: foldCase([title, item.space.name, ...item.path, label].join(' ')), product }
}
