import { accountId } from '../../common/account.ts'
import type { ApiClient } from '../api/client.ts'
import { isRecord, recordOf } from '../values.ts'

/** The person's profile as it is on the server: what no screen here knows passes through every change. */
export type ProfileRecord = Readonly<Record<string, unknown>> & { settings?: ProfileSettings }
/** The part of it where clients keep what follows the person from device to device, each feature under its key. */
export type ProfileSettings = Readonly<Record<string, unknown>>

/**
 * The server takes a profile as a whole, so every change reads it, changes its part and writes it back. All of the page
 * goes through one `Profile`, which does one thing after another for each account; else one change would undo another.
 */
export type Profile = {
  /** Answers the saved profile. */
  updateProfile(client: ApiClient, change: (profile: ProfileRecord) => ProfileRecord): Promise<ProfileRecord>
  /** Answers the saved settings. */
  profileSettingsUpdate(
    client: ApiClient,
    change: (settings: ProfileSettings) => ProfileSettings,
  ): Promise<ProfileSettings>
  /**
   * Several features read their settings when an account opens; they share one call. One that is under way is not shared:
   * another device may have changed something since.
   */
  readSettings(client: ApiClient): Promise<ProfileSettings>
}

const PATH = '/api/profile'

export function createProfile(): Profile {
  /** The last task of each account. */
  const tasks = new Map<string, Promise<unknown>>()
  /** Those that haven't begun. */
  const reads = new Map<string, Promise<ProfileSettings>>()
  const accountOf = ({ session }: ApiClient) => (session ? accountId(session) : '')

  function inOrder<T>(client: ApiClient, task: () => Promise<T>): Promise<T> {
    const account = accountOf(client)
    const result = (tasks.get(account) ?? Promise.resolve()).then(task, task)
    tasks.set(account, result)
    return result
  }

  const updateProfile: Profile['updateProfile'] = (client, change) =>
    inOrder(client, async () => {
      const answer = await client.put<ProfileAnswer>(PATH, { profile: change(await readProfile(client)) }, { asReceived: true })
      if (!isRecord(answer?.profile)) throw new Error('Profilen kunne ikke lagres.')
      return answer.profile
    })

  return {
    updateProfile,

    async profileSettingsUpdate(client, change) {
      const { settings } = await updateProfile(client, profile =>
        ({ ...profile, settings: change(settingsOf(profile)) }))
      if (!isRecord(settings)) throw new Error('Innstillingene kunne ikke lagres. Profilen kan være full.')
      return settings
    },

    readSettings(client) {
      const account = accountOf(client)
      const waiting = reads.get(account)
      if (waiting) return waiting
      const read = inOrder(client, () => {
        reads.delete(account)
        return readProfileSettings(client)
      })
      reads.set(account, read)
      return read
    },
  }
}

type ProfileAnswer = { profile?: unknown } | null

async function readProfile(client: ApiClient): Promise<ProfileRecord> {
  const answer = await client.get<ProfileAnswer>(PATH, { asReceived: true })
  return isRecord(answer?.profile) ? answer.profile : {}
}

/** One look at the settings of any signed-in account, beside everything else that happens. */
export const readProfileSettings = async (client: ApiClient) => settingsOf(await readProfile(client))

const settingsOf = ({ settings }: ProfileRecord): ProfileSettings => recordOf(settings)
