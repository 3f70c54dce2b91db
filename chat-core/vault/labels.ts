/** The words of the vault. What a newer server names beside them is shown as it comes. */
import type { VaultLevel, VaultScope } from '../api/vault.ts'

/**
 * `key` is the value that is compared, `label` the words that the person sees.
 */
type Option<Key extends string> = { key: Key; label: string }

/**
 * `as const` keeps the keys as literal types, so a type can be drawn from the list.
 */
export const vaultTypeOptions = [
  { key: 'password', label: 'Passord' },
  { key: 'api_key', label: 'API-nøkkel' },
  { key: 'token', label: 'Token' },
  { key: 'other', label: 'Annet' },
] as const

/**
 * `vaultScopeLabel` takes its words from here, so 'personal' reads 'Mine' and not 'Meg' as in the
 * list for saving.
 */
export const vaultListScopes: readonly Option<VaultScope>[] = [
  { key: 'company', label: 'Selskapet' },
  { key: 'personal', label: 'Mine' },
  { key: 'platform', label: 'Plattform' },
]
export const vaultSaveScopes: readonly Option<VaultScope>[] = [
  { key: 'company', label: 'Selskapet' },
  { key: 'personal', label: 'Meg' },
  { key: 'platform', label: 'Plattformen' },
]
/**
 * The `Record` makes the type check fail when a scope is added without a hint.
 */
export const vaultScopeHints: Readonly<Record<VaultScope, string>> = {
  company: 'Alle med tilgang i selskapet kan bruke disse.',
  personal: 'Dine egne — følger deg mellom selskaper.',
  platform: 'Plattformens egne — kun plattform-administratorer.',
}

export const vaultVisibilityOptions = [
  { key: 'team', label: 'Hele teamet' },
  { key: 'private', label: 'Privat' },
] as const

export const vaultLevels: readonly Option<VaultLevel>[] = [
  { key: 'view', label: 'Se oppføringen' },
  { key: 'reveal', label: 'Se og vise verdien' },
  { key: 'manage', label: 'Administrere' },
]

/**
 * The keys are plain strings, so an action that isn't listed is allowed and shows under its own
 * name.
 */
const auditActions: readonly Option<string>[] = [
  { key: 'created', label: 'Opprettet' },
  { key: 'updated', label: 'Endret' },
  { key: 'rotated', label: 'Rotert' },
  { key: 'disabled', label: 'Deaktivert' },
  { key: 'enabled', label: 'Aktivert' },
  { key: 'revealed', label: 'Vist' },
  { key: 'reveal_denied', label: 'Visning avvist' },
  { key: 'shared', label: 'Delt' },
  { key: 'unshared', label: 'Deling fjernet' },
  { key: 'share_link_created', label: 'Delelenke laget' },
  { key: 'share_link_revoked', label: 'Delelenke trukket' },
  { key: 'share_link_used', label: 'Engangslenke brukt' },
  { key: 'permanent_link_used', label: 'Permanent lenke brukt' },
  { key: 'agent_used', label: 'Brukt av AI' },
  { key: 'agent_denied', label: 'AI-bruk avvist' },
]

/**
 * A missing type gives '' and so reads 'Annet', just as 'other' does. An unknown one such as 'ssh'
 * isn't empty and stays 'ssh'.
 */
export const vaultTypeLabel = (type: string | undefined) => labelIn(vaultTypeOptions, type) || 'Annet'
export const vaultScopeLabel = (scope: string | undefined) => labelIn(vaultListScopes, scope)
export const vaultLevelLabel = (level: string | undefined) => labelIn(vaultLevels, level)
export const vaultActionLabel = (action: string) => labelIn(auditActions, action)

/**
 * Falls back to the key itself: 'view' among the levels gives 'Se oppføringen', 'owner' gives
 * 'owner', and undefined gives '' through the default.
 */
const labelIn = (options: readonly Option<string>[], key = '') => options.find(one => one.key === key)?.label ?? key

/** The platform's own entries are for super admins. */
export const vaultScopesFor = (isSuperAdmin: boolean | null | undefined): readonly VaultScope[] =>
  isSuperAdmin === true ? ['company', 'personal', 'platform'] : ['company', 'personal']
