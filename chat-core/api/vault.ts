/** The server calls of the team vault. A value comes in the answer of `revealVaultSecret` alone. */
import { isRecord } from '../values.ts'
import { emptyAnswer, listIn } from './answers.ts'
import type { ApiClient, Query } from './client.ts'

export type VaultScope = 'company' | 'personal' | 'platform'
export type VaultLevel = 'view' | 'reveal' | 'manage'
export type VaultStatus = 'active' | 'disabled'

/** Newer servers may use other words where these types list some; they are shown as they come. */
export type VaultSecret = {
  /**
   * This and `name` are the only fields that `isSecret` checks; the others are as the server sent
   * them and may be missing.
   */
  secret_id: string
  name: string
  secret_type?: string
  username?: string | null
  target_url?: string | null
  notes?: string | null
  /** Separated by commas. */
  tags?: string | null
  scope?: string
  visibility?: string
  /** False: only the assistant may use the value. */
  allow_reveal?: boolean
  can_reveal?: boolean
  can_manage?: boolean
  my_level?: string
  status?: string
  agent_enabled?: boolean
  /** Another system writes the value. */
  rotation_locked?: boolean
  owner_email?: string | null
  created_by?: string | null
  created_at?: string | null
  updated_at?: string | null
  last_rotated_at?: string | null
  source?: string | null
}

export type VaultShare = { grantee_email: string; level: string }
/**
 * `shares` is empty both when nobody was given access and when the answer had no list.
 */
export type VaultDetail = { secret: VaultSecret; shares: readonly VaultShare[] }

/**
 * Only `action` is checked on arrival, so a screen can't count on `audit_id` as a key.
 */
export type VaultAuditEvent = {
  audit_id?: string | number
  action: string
  actor_email?: string | null
  /** `human`, or what else acted. */
  actor_kind?: string | null
  created_at?: string | null
}

/**
 * Serves both creating and updating. All but the last two fields are required, so an update sends
 * them whether they changed or not.
 */
export type VaultInput = {
  name: string
  secret_type: string
  username: string
  target_url: string
  notes: string
  tags: string
  visibility: string
  allow_reveal: boolean
  /** Left out: the old one stays. */
  value?: string
  /** Of a new entry alone. */
  scope?: VaultScope
}

export async function listVaultSecrets(
  client: ApiClient,
  { scope, q, withDisabled }: { scope: VaultScope; q: string; withDisabled: boolean },
): Promise<VaultSecret[]> {
  // NFC makes an `e` followed by a combining accent the single character `é`, so both ways of
  // typing a name search for the same text. An empty search and a false `withDisabled` are handed
  // on as undefined.
  const query = vaultQuery(client, { scope, q: q.normalize('NFC') || undefined, include_disabled: withDisabled || undefined })
  return listIn(await client.get(SECRETS, { query }), 'secrets', isSecret)
}

/**
 * Missing shares are tolerated, a missing secret is not: `secretIn` throws, since there would be
 * nothing to show.
 */
export async function getVaultSecret(client: ApiClient, id: string): Promise<VaultDetail> {
  const answer = await client.get(pathOf(id), { query: vaultQuery(client) })
  const shares = isRecord(answer) && Array.isArray(answer.shares) ? answer.shares.filter(isShare) : []
  return { secret: secretIn(answer), shares }
}

export async function revealVaultSecret(client: ApiClient, id: string): Promise<string> {
  const answer = await client.post(`${pathOf(id)}/reveal`, {}, { query: vaultQuery(client) })
  // An empty string passes as a value; only an answer without a string throws. Nothing in this
  // module keeps the value, so each call asks the server again.
  if (!isRecord(answer) || typeof answer.value !== 'string') throw emptyAnswer('value')
  return answer.value
}

export async function loadVaultAudit(client: ApiClient, id: string, limit = 50): Promise<VaultAuditEvent[]> {
  const answer = await client.get(`${pathOf(id)}/audit`, { query: vaultQuery(client, { limit }) })
  // An answer without an event list looks the same as an empty log. A call that fails still
  // rejects.
  return isRecord(answer) && Array.isArray(answer.events) ? answer.events.filter(isEvent) : []
}

/**
 * The input goes out whole, `scope` included, which only a new entry may carry.
 */
export async function createVaultSecret(client: ApiClient, input: VaultInput): Promise<VaultSecret> {
  return secretIn(await client.post(SECRETS, input, { query: vaultQuery(client) }))
}

export async function updateVaultSecret(client: ApiClient, id: string, input: VaultInput): Promise<VaultSecret> {
  // Takes `scope` out even when a form hands it over, because an existing entry's scope isn't
  // changed here. The caller's object stays as it was.
  const { scope: _scope, ...changes } = input
  return secretIn(await client.put(pathOf(id), changes, { query: vaultQuery(client) }))
}

/**
 * Turns the wanted status into one of two addresses. The answer is ignored, so a caller that shows
 * the entry has to load it again or change its own copy.
 */
export async function setVaultSecretStatus(client: ApiClient, id: string, status: VaultStatus): Promise<void> {
  await client.post(`${pathOf(id)}/${status === 'active' ? 'enable' : 'disable'}`, {}, { query: vaultQuery(client) })
}

export async function shareVaultSecret(client: ApiClient, id: string, email: string, level: VaultLevel): Promise<void> {
  await client.post(`${pathOf(id)}/shares`, { grantee_email: email, level }, { query: vaultQuery(client) })
}

/**
 * Removal is a POST with the e-mail in the body, so the address of a person doesn't become part of
 * the path.
 */
export async function unshareVaultSecret(client: ApiClient, id: string, email: string): Promise<void> {
  await client.post(`${pathOf(id)}/shares/remove`, { grantee_email: email }, { query: vaultQuery(client) })
}

/** Whether the signed-in person works in a company. Guests and customers have no vault. */
export async function isStaffSession(client: ApiClient): Promise<boolean> {
  const answer = await client.get('/api/auth/session')
  // An empty `client.me` is refused first; otherwise it would equal an empty e-mail in the answer.
  // Anything unexpected means false, while a failed call rejects.
  if (!client.me || !isRecord(answer) || answer.actorType !== 'staff_user' || !isRecord(answer.user)) return false
  const { email } = answer.user
  // The session must belong to the same person as this client, compared without regard to case.
  return typeof email === 'string' && email.toLowerCase() === client.me.toLowerCase()
}

const SECRETS = '/backend/api/vault/secrets'
/**
 * Encoding keeps an id within one path segment: `a/b` becomes `a%2Fb` and can't reach another
 * address.
 */
const pathOf = (id: string) => `${SECRETS}/${encodeURIComponent(id)}`
/**
 * Reads the company at the time of the call, so each request goes to the one selected then.
 * Entries in `own` would win over it, but no caller here passes a `company`.
 */
const vaultQuery = (client: ApiClient, own: Query = {}): Query => ({ company: client.company, ...own })

/**
 * An empty id is refused because `pathOf` would turn it into the address of the whole list with a
 * slash behind it.
 */
const isSecret = (value: unknown): value is VaultSecret =>
  isRecord(value) && typeof value.secret_id === 'string' && value.secret_id !== '' && typeof value.name === 'string'
/**
 * `level` isn't checked, so it may be missing despite its type.
 */
const isShare = (value: unknown): value is VaultShare => isRecord(value) && typeof value.grantee_email === 'string'
const isEvent = (value: unknown): value is VaultAuditEvent => isRecord(value) && typeof value.action === 'string'

/**
 * Shared by reading, creating and updating, so all three either return an entry with an id and a
 * name or throw.
 */
function secretIn(answer: unknown): VaultSecret {
  if (!isRecord(answer) || !isSecret(answer.secret)) throw emptyAnswer('secret')
  return answer.secret
}
