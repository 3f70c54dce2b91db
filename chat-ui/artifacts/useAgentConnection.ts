import { useState } from 'react'
import { errorText } from '../../chat-core/api/errorText.ts'
import { hasItsCompany } from '../../chat-core/chat/accountChange.ts'
import { useHost } from '../host.tsx'
import { useChat } from '../stores.tsx'

/** Gives an agent program on this machine the way to the pages; `text` tells what came of it. */
export function useAgentConnection() {
  const { connectArtifactAgent } = useHost()
  // With the account or company the connection has ended, and what was said of it is wrong.
  const owner = useChat(state => `${state.adoption} ${state.company}`)
  const isSettled = useChat(hasItsCompany)
  const [busy, setBusy] = useState(false)
  const [outcome, setOutcome] = useState({ owner, text: '' })
  async function connect() {
    const tell = (text: string) => setOutcome({ owner, text })
    if (!connectArtifactAgent) return tell('AI-tilkobling er tilgjengelig i Zelto Chat på datamaskinen.')
    setBusy(true)
    tell('')
    try {
      const { name } = await connectArtifactAgent()
      tell(`Kiro er konfigurert. Velg agenten «${name}» i Kiro. Hold Zelto Chat åpen; koble til på nytt etter kontobytte.`)
    } catch (error) {
      tell(errorText(error, 'Kunne ikke koble til.'))
    }
    setBusy(false)
  }
  return { connect, busy: busy || !isSettled, text: outcome.owner === owner ? outcome.text : '' }
}
