import { useState } from 'react'
import type { VaultLevel, VaultSecret } from '../../chat-core/api/vault.ts'
import { displayNameFromEmail } from '../../chat-core/text/names.ts'
import { vaultLevelLabel, vaultLevels } from '../../chat-core/vault/labels.ts'
import { IconButton, OptionChips, PrimaryPillButton, SectionHeader, Text, TextField } from '../kit/index.ts'
import { useStores, useVault } from '../stores.tsx'
import styles from './vault.module.css'

const E_MAIL = /^[^\s@]+@[^\s@.][^\s@]*\.[^\s@.]+$/

/** Who has access beside those who have it anyway. */
export function VaultShares({ secret }: { secret: VaultSecret }) {
  const { vault } = useStores()
  const shares = useVault(state => state.active?.shares)
  const isSaving = useVault(state => state.saving)
  const [email, setEmail] = useState('')
  const [level, setLevel] = useState<VaultLevel>('reveal')
  const mayShare = E_MAIL.test(email.trim()) && !isSaving

  async function share() {
    const wanted = email.trim().toLowerCase()
    // What was written since is the next colleague.
    if (await vault.getState().share(wanted, level)) setEmail(text => (text.trim().toLowerCase() === wanted ? '' : text))
  }

  return (
    <>
      <SectionHeader label="Delt med" />
      {!shares?.length && <Text as="p" tone="muted">Ingen andre har fått tilgang til «{secret.name}».</Text>}
      {shares?.map(one => (
        <div key={one.grantee_email} className={styles.person}>
          <span className={styles.texts}>
            <Text lines={1} weight="600">{displayNameFromEmail(one.grantee_email)}</Text>
            <Text lines={1} size="secondary" tone="muted">{one.grantee_email} · {vaultLevelLabel(one.level)}</Text>
          </span>
          <IconButton
            icon="close"
            label={`Fjern delingen med ${one.grantee_email}`}
            disabled={isSaving}
            onPress={() => void vault.getState().unshare(one.grantee_email)}
          />
        </div>
      ))}
      <SectionHeader label="Del med en kollega" />
      <form
        className={styles.form}
        onSubmit={event => {
          event.preventDefault()
          if (mayShare) void share()
        }}
      >
        <TextField
          aria-label="E-postadressen til den som skal få tilgang"
          placeholder="navn@firma.no"
          inputMode="email"
          autoCapitalize="off"
          autoCorrect="off"
          spellCheck={false}
          value={email}
          onChange={setEmail}
        />
        <OptionChips options={vaultLevels} value={level} onChange={setLevel} />
        <PrimaryPillButton type="submit" label={isSaving ? 'Lagrer…' : 'Del'} disabled={!mayShare} />
      </form>
    </>
  )
}
