/** Opening pages from anywhere in the app, and what outside agents do with them. */
import { sameAccount, onAccountChange } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { SingleFlight } from '../flights.ts'
import type { ShellStore } from '../shell/shell.ts'
import type { ArtifactGeneratorStore } from './generatorStore.ts'
import type { ArtifactsStore, OpenArtifact } from './state.ts'
import type { ArtifactWritingStore } from './writingStore.ts'

type Stores = {
  artifactGenerator: ArtifactGeneratorStore
  artifactWriting: ArtifactWritingStore
  artifacts: ArtifactsStore
  shell: ShellStore
}

/**
 * Shows a page in Artifacts, wherever in the app somebody asks for it. Whoever has written something there decides
 * first whether that may go; the generator keeps what it has.
 */
export function openArtifact({ artifactGenerator, artifactWriting, artifacts, shell }: Stores, fileId: string): void {
  artifactGenerator.getState().close()
  artifactWriting.getState().askToLeave()
  shell.getState().setTab('artifacts')
  void artifacts.getState().openShared(fileId)
}

/** The page that is on the screen, unless somebody is writing it. */
export function shownArtifact(
  { artifacts, artifactWriting, shell }: Omit<Stores, 'artifactGenerator'>,
): OpenArtifact | null {
  const isShown = shell.getState().tab === 'artifacts' && !artifactWriting.getState().document
  return isShown ? artifacts.getState().active : null
}

/** Agents may save several pages a second. Their news share one refresh at a time, and one after it. */
export function createArtifactNews(chat: ChatStore, { artifacts }: Pick<Stores, 'artifacts'>) {
  const refreshes = new SingleFlight()
  /** The pages with news; null when there are news of folders. */
  let changed: Set<string> | null = new Set()
  const refresh = () => refreshes.run('list', () => {
    const pages = changed
    changed = new Set()
    const { refresh: refreshAll, refreshPages } = artifacts.getState()
    return pages ? refreshPages([...pages]) : refreshAll()
  })
  onAccountChange(chat, () => {
    refreshes.clear()
    changed = new Set()
  })
  return {
    /** Without a page, every library is read. */
    saved(fileId?: string): Promise<void> {
      changed = fileId ? (changed?.add(fileId) ?? null) : null
      return refresh()
    },
    /** An agent shows a page to the person. */
    async open(shell: ShellStore, fileId: string): Promise<void> {
      const isCurrent = sameAccount(chat.getState)
      shell.getState().setTab('artifacts')
      changed = null
      await refresh()
      if (!isCurrent()) return
      const { items, open, openShared } = artifacts.getState()
      const isListed = items.some(({ file }) => file.file_id === fileId)
      await (isListed ? open(fileId) : openShared(fileId))
    },
  }
}
