/** How Nuvra leads people to other pages: the frame says which there are and opens them. */
import { sleep, systemClock, type Clock } from '../clock.ts'

export type NavigationDestination = { id: string; label: string; aliases?: readonly string[] }

export type NavigationRegistry = {
  /** The pages that are open to the person now. */
  destinations(): readonly NavigationDestination[]
  open(id: string): void
  /** The page that is shown. */
  current(): string
  /** Another text whenever the account, the company or the filter is another. */
  scope(): string
}

/** Answers what to tell the person, or null when the words aren't about pages. */
export type TextNavigation = (utterance: string) => string | null

export type AssistantNavigation = ReturnType<typeof createAssistantNavigation>

const LOOK_EVERY_MS = 100
const MOST_LOOKS = 60

export function createAssistantNavigation({ clock = systemClock }: { clock?: Clock } = {}) {
  let registry: NavigationRegistry | null = null
  let textNavigation: TextNavigation | null = null
  return {
    /** Both answer how to end it; whoever has come since stays. */
    registerNavigationRegistry(next: NavigationRegistry): () => void {
      registry = next
      return () => {
        if (registry === next) registry = null
      }
    },
    registerTextNavigationHandler(next: TextNavigation): () => void {
      textNavigation = next
      return () => {
        if (textNavigation === next) textNavigation = null
      }
    },

    navigationDestinations: () => registry?.destinations() ?? [],
    runTextNavigation: (utterance: string) => textNavigation?.(utterance) ?? null,

    /** Answers whether the page is shown in the end. */
    async navigateAndWait(id: string): Promise<boolean> {
      const asked = registry
      const isOffered = () => asked?.destinations().some(one => one.id === id) ?? false
      if (!asked || !isOffered()) return false
      const scope = asked.scope()
      asked.open(id)
      for (let look = 0; look < MOST_LOOKS; look += 1) {
        if (registry !== asked || asked.scope() !== scope || !isOffered()) return false
        if (asked.current() === id) return true
        await sleep(clock, LOOK_EVERY_MS)
      }
      return false
    },
  }
}

/** Opens the page that the words name, and answers what to tell the person; null when they don't ask for one. */
export function navigateBySpokenName(
  utterance: string,
  destinations: readonly NavigationDestination[],
  open: (id: string) => void,
): string | null {
  const request = readRequest(utterance)
  if (!request) return null
  const { name } = request
  const [found, ...others] = findByName(name, destinations)
  if (others.length > 0) return `Flere sider heter «${name}». Bruk et mer presist navn fra menyen.`
  if (!found) return `Ingen tilgjengelig side heter «${name}». Bruk navnet fra menyen.`
  open(found.id)
  return `Åpner ${found.label}.`
}

/**
 * Whether the words may well mean something that is no page: "åpne samtalen med Jonas", "vis meg ordren". Nuvra then
 * does what was asked, and nobody should claim that there is no such page.
 */
export function mayMeanSomethingElse(utterance: string, destinations: readonly NavigationDestination[]): boolean {
  const request = readRequest(utterance)
  return request !== null && !request.saysPage && ['åpne', 'vis', 'open'].includes(request.verb)
    && findByName(request.name, destinations).length === 0
}

export function normalizeUtterance(text: string): string {
  return text.toLocaleLowerCase('nb').normalize('NFKC').replace(/[\s.,!?]+$/, '').replace(/\s+/g, ' ').trim()
}

const REFUSAL = /(?<![\p{L}\p{N}])(?:ikke|ikkje|nei|not|never)(?![\p{L}\p{N}])|[“”«»"]/u
const REQUEST =
  /^(?:nuvra[, ]+)?(?:kan du |vennligst )?(gå til|bytt til|åpne|vis|open|go to|switch to) (siden |skjermen |page )?(.+?)(?: takk)?$/

function readRequest(utterance: string): { verb: string; saysPage: boolean; name: string } | null {
  const text = normalizeUtterance(utterance)
  const [, verb, page, name] = (!REFUSAL.test(text) && REQUEST.exec(text)) || []
  return verb && name ? { verb, saysPage: page !== undefined, name } : null
}

/** Each page once. */
function findByName(name: string, destinations: readonly NavigationDestination[]): NavigationDestination[] {
  const found = destinations.filter(({ label, aliases = [] }) =>
    [label, ...aliases].some(one => normalizeUtterance(one) === name))
  return found.filter(({ id }, index) => found.findIndex(one => one.id === id) === index)
}
