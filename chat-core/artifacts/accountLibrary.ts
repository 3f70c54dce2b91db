import { sameAccount, sameCompany } from '../chat/accountChange.ts'
import type { ChatStore } from '../chat/state.ts'
import { createArtifactLibrary, type ArtifactLibrary } from './library/library.ts'

/**
 * The library of the account and company that are open now. It ends when either changes: make a new one for each task.
 * For work in a room that belongs to a company, name that one: the person may have chosen another.
 */
export function libraryForActiveAccount(chat: ChatStore, roomCompany?: string | null): ArtifactLibrary {
  const { client, company: chosen } = chat.getState()
  const company = roomCompany || chosen
  const isCurrent = roomCompany ? sameAccount(chat.getState) : sameCompany(chat.getState)
  const requireCurrent = () => {
    if (!isCurrent()) throw new Error('Kontoen er endret. Åpne biblioteket på nytt.')
  }
  return createArtifactLibrary({
    company,
    async request(path, { method, headers, body, signal }) {
      requireCurrent()
      // The client writes JSON itself.
      const { 'Content-Type': _type, ...others } = headers
      const sent: unknown = typeof body === 'string' ? JSON.parse(body) : body
      const answer = await client.request(method, path, { raw: true, headers: others, body: sent, signal })
      requireCurrent()
      return answer
    },
  })
}
