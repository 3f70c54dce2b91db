import { useEffect, useMemo, useState } from 'react'
import type { DirectoryMember } from '../../chat-core/api/types.ts'
import { rankMembers, recentDirectContacts } from '../../chat-core/text/people.ts'
import { useChat, useStores } from '../stores.tsx'

export type PeopleSearch = {
  /** The best match first; without a query those whom I talked to last, then everybody by name. */
  people: DirectoryMember[]
  /** Nobody is here yet. */
  loading: boolean
  failed: boolean
  retry: () => void
}

type Options = {
  /** '' or `direct` for all companies. */
  companySlug?: string
  limit?: number
  /** E-mails, in any case. Left out after the limit was applied. */
  exclude?: readonly string[]
}

export function usePeopleSearch(query: string, { companySlug, limit, exclude = nobody }: Options = {}): PeopleSearch {
  const { chat } = useStores()
  const directory = useChat(state => state.directory)
  const conversations = useChat(state => state.conversations)
  const me = useChat(state => state.me)
  const [attempt, setAttempt] = useState(0)
  const [state, setState] = useState<'loading' | 'failed' | 'done'>('loading')
  useEffect(() => {
    let isGone = false
    const end = (next: 'failed' | 'done') => () => !isGone && setState(next)
    chat.getState().loadDirectory({ force: attempt > 0 }).then(end('done'), end('failed'))
    return () => {
      isGone = true
    }
  }, [chat, attempt])

  // The conversations change with every message, and these people hardly ever.
  const recentKey = recentDirectContacts(conversations, me).join('\n')
  const excludedKey = exclude.join('\n').toLowerCase()
  const people = useMemo(() => {
    const excluded = new Set(excludedKey.split('\n'))
    return rankMembers(directory, query, { companySlug, recent: recentKey.split('\n'), limit })
      .filter(({ email }) => !excluded.has(email.toLowerCase()))
  }, [directory, query, companySlug, recentKey, limit, excludedKey])
  return {
    people,
    loading: state === 'loading' && directory.length === 0,
    failed: state === 'failed',
    retry() {
      setState('loading')
      setAttempt(attempt + 1)
    },
  }
}

const nobody: readonly string[] = []
