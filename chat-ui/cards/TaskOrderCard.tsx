import { useStore } from 'zustand'
import type { LinkPreview } from '../../chat-core/api/types.ts'
import { parseOrderOrTaskLink } from '../../chat-core/cards/links.ts'
import { orderInLink } from '../../chat-core/cards/orderStatus.ts'
import { ErrorLine, Row, Text } from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { CardButton } from './controls.tsx'
import { LinkCard } from './LinkCard.tsx'
import styles from './LinkCard.module.css'
import { useSourceLink } from './useSourceLink.ts'

const words = {
  task: { icon: 'admin', label: 'Oppgave', title: 'Åpne oppgaven i Zelto', open: 'Se oppgave' },
  order: { icon: 'inbox', label: 'Ordre', title: 'Åpne ordren i Zelto', open: 'Åpne ordre' },
} as const

/** A task or an order that a message links to. */
export function TaskOrderCard({ preview }: { preview: Pick<LinkPreview, 'url' | 'title' | 'description'> }) {
  const baseUrl = useChat(state => state.session?.baseUrl ?? '')
  const source = useSourceLink()
  const link = parseOrderOrTaskLink(preview.url, baseUrl)
  if (!link) return null
  const { icon, label, title, open } = words[link.kind]
  return (
    <LinkCard icon={icon} label={label}>
      <h3 className={styles.title}>{preview.title || title}</h3>
      {preview.description && <Text as="p" size="secondary" tone="muted">{preview.description}</Text>}
      {orderInLink(link.url, baseUrl) && <OrderStatus url={link.url} />}
      <Row wrap gap="sm">
        <CardButton
          grow
          kind="primary"
          role="link"
          title={`${open} ↗`}
          aria-label={open}
          onPress={() => source.open(link.url)}
        />
      </Row>
      {source.hasFailed && <ErrorLine text="Kunne ikke åpne lenken. Prøv igjen." />}
    </LinkCard>
  )
}

function OrderStatus({ url }: { url: string }) {
  const { linkCards } = useStores()
  const { status, loadError, isLoading } = useStore(linkCards, state => state.orders[url]) ?? {}
  return (
    <>
      {status && <Text as="p" size="secondary" role="status">#{status.number} · {status.status}</Text>}
      <ErrorLine text={loadError} />
      <Row wrap gap="sm">
        <CardButton
          grow
          title={isLoading ? 'Henter status…' : status ? 'Oppdater ordrestatus' : 'Hent ordrestatus'}
          disabled={isLoading}
          onPress={() => void linkCards.getState().loadOrderStatus(url)}
        />
      </Row>
    </>
  )
}
