import { useState } from 'react'
import { useHost } from '../host.tsx'

/** Gives an agent program on this machine the way to the pages; `text` tells what came of it. */
export function useAgentConnection() {
  const { connectArtifactAgent } = useHost()
  const [busy, setBusy] = useState(false)
  const [text, setText] = useState('')
  async function connect() {
    if (!connectArtifactAgent) return setText('AI-tilkobling er tilgjengelig i Zelto Chat på datamaskinen.')
    setBusy(true)
    setText('')
    try {
      const { name } = await connectArtifactAgent()
      setText(`Kiro er konfigurert. Velg agenten «${name}» i Kiro. Hold Zelto Chat åpen; koble til på nytt etter kontobytte.`)
    } catch (error) {
      setText((error instanceof Error && error.message) || 'Kunne ikke koble til.')
    }
    setBusy(false)
  }
  return { connect, busy, text }
}
