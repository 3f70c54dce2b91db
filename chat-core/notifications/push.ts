/** Which of the person's clients are in use, and whether notifications reach them. */
import type { ApiClient } from '../api/client.ts'
import type { NotificationClient } from './preferences.ts'

/** `sent` counts the devices that were reached. */
export const sendTestPush = (client: ApiClient): Promise<{ sent?: number }> => client.post('/api/push/test', {})

export const postActiveClient = (client: ApiClient, name: NotificationClient): Promise<unknown> =>
  client.post('/api/push/active', { client: name })

export const getActiveClients = (client: ApiClient): Promise<{ active?: string[] }> => client.get('/api/push/active')
