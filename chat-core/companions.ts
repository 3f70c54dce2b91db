import { createAttachmentLinks } from './attachments/links.ts'
import { createMediaPrefsStore } from './attachments/mediaPrefs.ts'
import { createAttachmentQueue } from './attachments/queue.ts'
import { createChatFlagsStore } from './chat/flags.ts'
import type { ChatStore } from './chat/state.ts'
import { createNotificationSettingsStore } from './notifications/settings.ts'
import { createChatPreferencesStore } from './profile/preferences.ts'
import { createProfile } from './profile/profile.ts'

export type Companions = ReturnType<typeof createCompanions>

/** The features beside the chat store. Each follows it and starts anew when another account opens. */
export function createCompanions(chat: ChatStore) {
  const profile = createProfile()
  const mediaPrefs = createMediaPrefsStore()
  const attachmentLinks = createAttachmentLinks(chat, { mediaPrefs })
  return {
    attachmentLinks,
    attachments: createAttachmentQueue(chat, { links: attachmentLinks }),
    chatFlags: createChatFlagsStore(chat, { profile }),
    mediaPrefs,
    notificationSettings: createNotificationSettingsStore(chat, { profile }),
    preferences: createChatPreferencesStore(chat, { profile }),
    profile,
  }
}
