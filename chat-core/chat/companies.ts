import { emptyAnswer, isConversation, listIn } from '../api/answers.ts'
import { isNetworkFailure, ZeltoHttpError } from '../api/client.ts'
import { parseRef } from '../api/refs.ts'
import type { InboxConversation, InboxSummary } from '../api/types.ts'
import { normalizeCompanies, pickCompany } from '../text/companies.ts'
import { isRecord, keepSame } from '../values.ts'
import { sameAccount } from './accountChange.ts'
import { DIRECT } from './rows.ts'
import { flightKey, type ChatCore, type GetChat, type SetChat } from './world.ts'

const PAUSE_MS = 5000
/** A company that the server names and doesn't list is asked for no more often. */
const STRANGER_PAUSE_MS = 60_000

type World = { refreshConversations(): Promise<void>; refreshInbox(): Promise<void> }

/** The person's companies. They may be let into one, and put out of one, at any time. */
export function createCompanies(set: SetChat, get: GetChat, core: ChatCore, { refreshConversations, refreshInbox }: World) {
  const { clock, flights, gate } = core
  /** Companies of rows that weren't among mine when the server told them last. */
  let notMine: ReadonlySet<string> = new Set()
  let askedAt = -Infinity
  let nextTry: unknown = null

  const slugs = () => get().companies.map(({ slug }) => slug)

  async function read(): Promise<void> {
    const isCurrent = sameAccount(get)
    const named = companiesOf(get().conversations)
    askedAt = clock.now()
    try {
      const rows = listIn(await get().client.get('/api/companies'), 'companies', isRecord)
      if (!isCurrent()) return
      const known = get().companies
      const counts = new Map(known.map(({ slug, unread }) => [slug, unread === undefined ? {} : { unread }]))
      const companies = normalizeCompanies(rows).map(company => ({ ...company, ...counts.get(company.slug) }))
      // Nobody is out of all of them for a server that names none for a moment: each one's list says so, too.
      if (companies.length === 0 && known.length > 0 && get().companiesKnown) throw emptyAnswer('companies')
      // In a new account the newest conversation decides. Before its list is here nothing is chosen, or the company would
      // change under the hands of whoever has begun something by then.
      const company = get().company && pickCompany(companies, get().company)
      // `set` tells the other stores, which ask in the new company at once: by then the client has to know it.
      if (company) get().client.setCompany(company)
      set({ companies: keepSame(known, companies), companiesKnown: true, company, offline: false })
      notMine = new Set([...notMine, ...named].filter(slug => !slugs().includes(slug)))
    } catch (error) {
      if (!isCurrent() || (error instanceof ZeltoHttpError && error.isAuth)) return
      const isTransient = error instanceof ZeltoHttpError && error.isTransient
      // Without companies there are no conversations either, and nothing else would ask for them again.
      if (isTransient && get().companies.length === 0) {
        clock.clearTimeout(nextTry)
        nextTry = clock.setTimeout(() => {
          nextTry = null
          void refreshCompanies().then(refreshConversations)
        }, PAUSE_MS)
      }
      set({
        ...(isNetworkFailure(error) && { offline: true }),
        // Whoever has them doesn't see that they were asked for again.
        ...(!get().companiesKnown && !(isTransient && get().companies.length) && { error: 'kunne ikke hente selskapene' }),
      })
    }
  }

  /** One after another: an older answer would take away the company that somebody has just founded. */
  const ask = () => flights.run(flightKey(get().session, 'companies'), read)

  async function refreshCompanies(): Promise<void> {
    const isCurrent = sameAccount(get)
    await ask()
    if (isCurrent()) await refreshInbox()
  }

  async function renewCompanies(): Promise<void> {
    if (!get().session || gate.isRateLimited()) return
    const isCurrent = sameAccount(get)
    const before = slugs().join()
    await ask()
    if (!isCurrent()) return
    const isOut = companiesOf(get().conversations).some(slug => notMine.has(slug))
    if (isOut || slugs().join() !== before) await refreshConversations()
  }

  return {
    actions: { refreshCompanies, renewCompanies },

    notMine: () => notMine,

    /** Whoever is let into a company hears of its conversations first. */
    meet(summary: InboxSummary): void {
      // They are on their way.
      if (nextTry !== null || flights.inFlight(flightKey(get().session, 'companies'))) return
      const isRecent = clock.now() - askedAt < STRANGER_PAUSE_MS
      const known = new Set([...slugs(), ...(isRecent ? notMine : [])])
      // What isn't mine is named without a row, and may become mine.
      const named = companiesOf([...get().conversations, ...(summary.conversations ?? []).filter(isConversation)])
      if (named.some(slug => !known.has(slug))) void renewCompanies()
    },

    /** For an account that has none yet. */
    async chooseFirst(): Promise<void> {
      const { companies, company, conversations } = get()
      if (company || companies.length === 0) return
      const newest = conversations
        .map(row => parseRef(row.conversation_id).company)
        .find(slug => companies.some(one => one.slug === slug))
      // Nobody asked for this choice, so nobody needs to hear that it couldn't be saved.
      await get().selectCompany(newest ?? companies[0]!.slug).catch(() => undefined)
    },

    /** Another account opens. */
    reset(): void {
      notMine = new Set()
      askedAt = -Infinity
      clock.clearTimeout(nextTry)
      nextTry = null
    },
  }
}

/** Those that have to be mine for these conversations to be listed. */
const companiesOf = (rows: readonly Pick<InboxConversation, 'company_slug' | 'guest'>[]): string[] =>
  rows.flatMap(({ company_slug: slug, guest }) => (guest || !slug || slug === DIRECT ? [] : [slug]))
