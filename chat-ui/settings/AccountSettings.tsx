import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { Text } from '../kit/index.ts'
import { MyAvatar } from '../shell/AccountButton.tsx'
import { AccountSwitcherList } from '../shell/AccountMenu.tsx'
import { signOut } from '../shell/signOut.ts'
import { useChat, useStores } from '../stores.tsx'
import styles from './AccountSettings.module.css'
import { SettingsCard, SettingsNavRow } from './rows.tsx'

export function ProfileSettings() {
  const { shell } = useStores()
  const me = useChat(state => state.me)
  return (
    <SettingsCard>
      <div className={styles.me}>
        <MyAvatar size={44} />
        <div>
          <Text as="div" lines={1} weight="600">{displayNameFromEmail(me)}</Text>
          <Text as="div" size="secondary" tone="muted" lines={1}>{me}</Text>
        </div>
      </div>
      <SettingsNavRow
        label="Min profil"
        hint="Navn, stilling, avdeling, sted og telefon — det kollegene ser"
        onPress={() => shell.getState().show({ kind: 'contactCard', email: me })}
      />
    </SettingsCard>
  )
}

export function AccountSettings() {
  const stores = useStores()
  const { chat, shell } = stores
  const company = useChat(state => state.company)
  const companyName = useChat(state => state.companies.find(({ slug }) => slug === state.company)?.name)
  const { show } = shell.getState()
  return (
    <>
      <SettingsCard title="Innlogginger">
        <div className={styles.accounts}><AccountSwitcherList /></div>
        <SettingsNavRow
          label="Legg til konto"
          hint="Logg inn med en annen adresse eller i et annet miljø"
          onPress={() => {
            // Whoever thinks better of it comes back here.
            show({ kind: 'settings', section: 'kontoer' })
            chat.getState().beginAddAccount()
          }}
        />
      </SettingsCard>
      <SettingsCard title="Selskap">
        <SettingsNavRow
          label="Aktivt selskap"
          hint="Bytt selskap, eller opprett et nytt"
          value={companyName ?? company}
          onPress={() => show({ kind: 'companyPicker', request: { mode: 'home' } })}
        />
        <SettingsNavRow
          label="Inviter til Zelto"
          hint="Send en invitasjon til en kollega"
          onPress={() => show({ kind: 'invite' })}
        />
      </SettingsCard>
      <SettingsCard>
        <SettingsNavRow
          danger
          label="Logg ut"
          hint="Denne kontoen, på denne enheten"
          onPress={() => void signOut(stores)}
        />
      </SettingsCard>
    </>
  )
}
