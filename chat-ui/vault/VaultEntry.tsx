import { useEffect, useState } from 'react'
import type { VaultDetail, VaultStatus } from '../../chat-core/api/vault.ts'
import { vaultScopeLabel, vaultTypeLabel } from '../../chat-core/vault/labels.ts'
import { OPEN_ENTRY } from '../../chat-core/vault/vaultStore.ts'
import {
  BackHeader, ConfirmDialog, EmptyText, ErrorLine, OptionChips, Over, PillButton, ScrollArea,
} from '../kit/index.ts'
import { useChat, useShell, useStores, useVault } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'
import { VaultLog } from './VaultLog.tsx'
import { VaultOverview } from './VaultOverview.tsx'
import { VaultShares } from './VaultShares.tsx'
import styles from './vault.module.css'

type Tab = 'overview' | 'shares' | 'log'

/** The entry that is open, over the list. */
export function VaultEntry() {
  const { vault } = useStores()
  const { close, openAgain } = vault.getState()
  const active = useVault(state => state.active)
  const isLoading = useVault(state => state.loadingDetail)
  const error = useVault(state => state.detailError)
  return (
    <Over onClose={close}>
      {active ? <OpenEntry key={active.secret.secret_id} entry={active} /> : (
        <>
          <BackHeader title="Team Vault" onBack={close} />
          {isLoading ? <EmptyText text="" loading /> : <ErrorLine text={error} onRetry={() => void openAgain()} />}
        </>
      )}
    </Over>
  )
}

function OpenEntry({ entry: { company, secret } }: { entry: VaultDetail & { company: string } }) {
  const { shell, vault } = useStores()
  const [chosen, setTab] = useState<Tab>('overview')
  const isEditing = useShell(state => state.overlays.some(({ kind }) => kind === 'vaultEntry'))
  const [asked, setAsked] = useState<VaultStatus | null>(null)
  const error = useVault(state => state.saveError)
  useToldHere(OPEN_ENTRY)
  const isOfOther = useChat(state => state.company !== company) && (secret.scope ?? 'company') === 'company'
  // An entry goes with its company; what is being written about it can be saved first.
  useEffect(() => {
    if (isOfOther && !isEditing) vault.getState().close()
  }, [vault, isOfOther, isEditing])
  const mayManage = secret.can_manage === true
  const edit = () => shell.getState().show({ kind: 'vaultEntry', company, secret })
  const tab = chosen === 'shares' && !mayManage ? 'overview' : chosen
  const tabs: { key: Tab; label: string }[] = [
    { key: 'overview', label: 'Oversikt' },
    ...(mayManage ? [{ key: 'shares' as const, label: 'Deling' }] : []),
    { key: 'log', label: 'Logg' },
  ]
  return (
    <>
      <BackHeader
        title={secret.name}
        subtitle={[vaultTypeLabel(secret.secret_type), vaultScopeLabel(secret.scope)].filter(Boolean).join(' · ')}
        onBack={vault.getState().close}
        right={mayManage && (
          <PillButton label="Rediger" accessibilityLabel="Rediger oppføringen" onPress={edit} />
        )}
      />
      <div className={styles.tabs}><OptionChips options={tabs} value={tab} onChange={setTab} /></div>
      <ScrollArea className={styles.scroller}>
        <div className={styles.content}>
          {tab === 'overview' && <VaultOverview secret={secret} onStatus={mayManage ? setAsked : undefined} />}
          {tab === 'shares' && <VaultShares secret={secret} />}
          {tab === 'log' && <VaultLog />}
          {!isEditing && <ErrorLine text={error} />}
        </div>
      </ScrollArea>
      {asked && (
        <ConfirmDialog
          {...questions[asked]}
          onConfirm={() => void vault.getState().setStatus(asked)}
          onClose={() => setAsked(null)}
        />
      )}
    </>
  )
}

const questions: Readonly<Record<VaultStatus, { title: string; message: string; confirmLabel: string }>> = {
  disabled: {
    title: 'Deaktivere oppføringen?',
    message: 'Verdien beholdes, men ingen kan vise eller bruke den før den aktiveres igjen.',
    confirmLabel: 'Deaktiver',
  },
  active: {
    title: 'Aktivere oppføringen igjen?',
    message: 'Oppføringen blir synlig og brukbar igjen for alle med tilgang.',
    confirmLabel: 'Aktiver',
  },
}
