import type { ApiClient } from '../api/client.ts'
import { createVaultSecret, listVaultSecrets, updateVaultSecret, type VaultInput, type VaultSecret } from '../api/vault.ts'
import { newIn, sendOnce, type LostTry } from '../sendOnce.ts'

/** Puts the entry that somebody is writing into the vault, once, however often they press. */
export function createNewEntry() {
  let begun: { lost: LostTry<VaultInput, readonly string[]> | null } = { lost: null }
  let number = 1

  return {
    /** Tells apart the entries that somebody writes, without naming them. */
    get number() {
      return number
    },

    async save(client: ApiClient, input: VaultInput): Promise<VaultSecret> {
      // The next entry may be begun before this try ends.
      const mine = begun
      const list = ({ scope = 'company' }: VaultInput) => listVaultSecrets(client, { scope, q: '', withDisabled: true })
      const outcome = await sendOnce({
        work: input,
        // An entry can't move: what is meant for another place now is a new one there.
        lost: mine.lost?.work.scope === input.scope ? mine.lost : null,
        note: async () => (await list(input)).map(idOf),
        send: () => createVaultSecret(client, input),
        find: async ({ before, work }) => newIn(await list(work), before, idOf).find(entry =>
          entry.name === work.name && (entry.owner_email ?? client.me).toLowerCase() === client.me.toLowerCase()),
      })
      if (outcome.state === 'failed') {
        mine.lost = outcome.lost
        throw outcome.error
      }
      // What was changed since the first press goes into the entry that is there.
      const { item, state } = outcome
      const entry = state === 'earlier' ? await updateVaultSecret(client, item.secret_id, input) : item
      mine.lost = null
      return entry
    },

    /** Somebody begins another one, or the vault is emptied: a lost try holds the value that was typed. */
    forget() {
      begun = { lost: null }
      number += 1
    },
  }
}

const idOf = ({ secret_id: id }: VaultSecret) => id
