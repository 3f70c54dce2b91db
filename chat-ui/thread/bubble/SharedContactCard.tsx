/*
 * Shows a contact shared in a message, with buttons to call, write a mail or open the contact's
 * card. The buttons depend on what the contact holds: calling needs a phone number that gives a
 * link, the other two need an address. Calls and mails go through `openLink`, while the card opens
 * in the shell.
 */
import { phoneCallLink, type SharedContact } from '../../../chat-core/text/contactCard.ts'
import { Icon, type IconName } from '../../icons/index.ts'
import { IconTile, Pressable, Row, Text } from '../../kit/index.ts'
import { useOpenLink } from '../../openLink.ts'
import { useStores } from '../../stores.tsx'
import styles from './shared.module.css'

export function SharedContactCard({ contact, mine }: { contact: SharedContact; mine: boolean }) {
  const { shell } = useStores()
  const openLink = useOpenLink()
  const { name, email, phone } = contact
  // When this comes out empty the number is still shown as text, but without a button to call it.
  const call = phoneCallLink(phone)
  return (
    <div className={styles.shared} role="group" aria-label={`Delt kontakt: ${name}`}>
      <div className={styles.row}>
        <IconTile round icon="person" size={40} tone={mine ? 'brand' : undefined} />
        <span className={styles.words}>
          <Text as="div" lines={1} weight="600" className={styles.title}>{name}</Text>
          <Text as="div" lines={1} size="meta" tone="muted">{phone || email}</Text>
        </span>
      </div>
      <Row wrap gap={6}>
        {call && <ContactAction label="Ring" icon="call" onPress={() => void openLink(call)} />}
        {email && (
          // Whoever wrote the address could else add recipients and a text to the mail.
          <ContactAction label="E-post" icon="mail" onPress={() => void openLink(`mailto:${encodeAddress(email)}`)} />
        )}
        {email && (
          <ContactAction
            label="Åpne kort"
            icon="person"
            onPress={() => shell.getState().show({ kind: 'contactCard', email })}
          />
        )}
      </Row>
    </div>
  )
}

const encodeAddress = (email: string) => encodeURIComponent(email).replaceAll('%40', '@')

function ContactAction({ label, icon, onPress }: { label: string; icon: IconName; onPress: () => void }) {
  return (
    <Pressable className={styles.action} onPress={onPress}>
      <Icon name={icon} size={13} />
      {label}
    </Pressable>
  )
}
