/*
 * Explains an empty list of people and offers a way on: trying again after a failure, otherwise
 * inviting someone. Loading goes before failure, and failure before the query, so an unanswered
 * search is never reported as having no hits.
 */
import { Middle, PillButton, Spinner, Text } from '../kit/index.ts'

/** Stands in for a list of people that is empty. */
export function PeopleStatus({ loading, failed, query, retry, onInvite }: {
  loading: boolean
  failed: boolean
  query: string
  retry: () => void
  onInvite: () => void
}) {
  if (loading) return <Middle role="status"><Spinner size={18} /> Henter kollegaer…</Middle>
  const wanted = query.trim()
  const [title, message] = failed
    ? ['Fikk ikke tak i kollegalisten', 'Sjekk nettet og prøv igjen.']
    : wanted
      ? [
          `Ingen treff for «${wanted}»`,
          'Søket leser navn, e-post og selskap. Prøv færre bokstaver, eller inviter personen.',
        ]
      : ['Ingen kollegaer her ennå', 'Folk med tilgang til selskapet ditt dukker opp her.']
  return (
    <Middle>
      <Text as="h2" lines={2} weight="600">{title}</Text>
      <Text as="p" size="secondary" tone="muted">{message}</Text>
      {failed ? (
        <PillButton label="Prøv igjen" onPress={retry} />
      ) : (
        <PillButton
          label={isEmailAddress(wanted) ? `Inviter ${wanted}` : 'Inviter noen til Zelto'}
          accessibilityLabel="Inviter noen"
          icon="invite"
          onPress={onInvite}
        />
      )}
    </Middle>
  )
}

const isEmailAddress = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)
