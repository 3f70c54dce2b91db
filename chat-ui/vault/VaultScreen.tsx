import { useEffect } from 'react'
import { useStore } from 'zustand'
import { isVaultLocked } from '../../chat-core/vault/vaultStore.ts'
import { Icon } from '../icons/index.ts'
import { EmptyText, ErrorLine, ListScreen, Middle, PrimaryPillButton, Text } from '../kit/index.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useChat, useStores, useVault } from '../stores.tsx'
import { VaultEntry } from './VaultEntry.tsx'
import { VaultList } from './VaultList.tsx'
import styles from './vault.module.css'

/** What the company keeps secret. Whoever has no vault sees nothing of it, however they came here. */
export function VaultScreen() {
  const isAllowed = useVault(state => state.supported === true)
  const isLocked = useVault(state => isVaultLocked(state, Date.now()))
  const epoch = useVault(state => state.epoch)
  if (!isAllowed) return <EmptyText text="" loading />
  // Nothing that somebody was reading or writing stays in the page when the vault is emptied.
  return isLocked ? <LockedVault /> : <OpenVault key={epoch} />
}

function LockedVault() {
  const { vault } = useStores()
  const isAsking = useVault(state => state.unlocking)
  const error = useVault(state => state.unlockError)
  return (
    <>
      <SectionTitleBar title="Team-hvelv" />
      <Middle>
        <Icon name="lock" size={40} />
        <Text as="h2" size="sectionTitle">Hvelvet er låst</Text>
        <Text as="p" tone="muted">Bruk Touch ID for å se oppføringene på denne maskinen.</Text>
        <ErrorLine text={error} />
        <PrimaryPillButton
          label={isAsking ? 'Venter …' : 'Lås opp'}
          aria-label="Lås opp hvelvet"
          disabled={isAsking}
          onPress={() => void vault.getState().unlock()}
        />
      </Middle>
    </>
  )
}

function OpenVault() {
  const { capabilities, shell, vault } = useStores()
  const company = useChat(state => state.company)
  const hasEntry = useVault(state => state.active !== null || state.loadingDetail || state.detailError !== null)
  const mustAsk = useVault(state => !state.loaded && !state.loading)
  const isNoAdmin = useStore(capabilities, state => state.admin === false)
  useReload(() => vault.getState().refresh())
  useRecovery(() => vault.getState().error !== null, () => vault.getState().refresh())
  useRecovery(() => vault.getState().detailError !== null, () => vault.getState().openAgain())
  useEffect(() => {
    if (mustAsk && company) void vault.getState().refresh()
  }, [vault, mustAsk, company])
  useEffect(() => {
    if (isNoAdmin && vault.getState().scope === 'platform') vault.getState().setScope('company')
  }, [vault, isNoAdmin])
  // Another section is no place for an open value.
  useEffect(() => () => vault.getState().hide(), [vault])
  return (
    <ListScreen
      className={styles.list}
      list={<VaultList onNew={() => shell.getState().show({ kind: 'vaultEntry', company })} />}
      isCovered={hasEntry}
    >
      {hasEntry && <VaultEntry />}
    </ListScreen>
  )
}
