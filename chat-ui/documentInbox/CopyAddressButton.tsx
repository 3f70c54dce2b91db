import { useEffect, useState } from 'react'
import { hasInboxAddress } from '../../chat-core/documents/inboxTexts.ts'
import { useHost } from '../host.tsx'
import { PillButton } from '../kit/index.ts'
import { useInbox } from '../stores.tsx'

/** Copies the address to which suppliers send their papers, once mail arrives there. */
export function CopyAddressButton() {
  const { copyText } = useHost()
  const text = useInbox(state => (hasInboxAddress(state.address) ? state.address?.address?.trim() : undefined))
  const [copiedAt, setCopiedAt] = useState(0)
  useEffect(() => {
    if (!copiedAt) return
    const timer = setTimeout(() => setCopiedAt(0), 2000)
    return () => clearTimeout(timer)
  }, [copiedAt])
  if (!copyText || !text) return null
  const copy = () =>
    // A clipboard that refuses changes nothing.
    void copyText(text).then(() => setCopiedAt(Date.now()), () => undefined)
  return <PillButton icon="copy" label={copiedAt ? 'Kopiert' : 'Kopier adressen'} title={text} onPress={copy} />
}
