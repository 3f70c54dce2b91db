import { ZeltoHttpError, type ApiClient } from '../api/client.ts'
import type { Conversation, DirectoryMember, PickedFile } from '../api/types.ts'

const MOST_BYTES = 5 * 1024 * 1024

/** Why a file can't be somebody's picture; '' when it can. */
export function avatarFileError({ name, size, type }: Pick<PickedFile, 'name' | 'size' | 'type'>): string {
  const isImage = /^image\//i.test(type) || /\.(?:png|jpe?g|gif|webp|hei[cf])$/i.test(name)
  if (!isImage) return 'Velg et bilde (PNG, JPEG, GIF eller WebP)'
  if (size !== undefined && size > MOST_BYTES) return 'Bildet er for stort (maks 5 MB)'
  return size === 0 ? 'Bildet er tomt' : ''
}

/** Answers the picture's address, or null when the server has no profile pictures. */
export async function uploadAvatar(client: ApiClient, file: PickedFile): Promise<string | null> {
  const form = new FormData()
  form.append('file', file.blob!, file.name)
  try {
    const answer = await client.post<{ avatar_url?: string; url?: string } | null>('/api/profile/avatar', form, {
      timeoutMs: 60_000,
    })
    return answer?.avatar_url || answer?.url || null
  } catch (error) {
    if (error instanceof ZeltoHttpError && error.status === 404) return null
    throw error
  }
}

type Sources = { conversations?: readonly Conversation[]; directory?: readonly DirectoryMember[] }

/** The picture of somebody whom the lists know, or null. */
export function avatarFor(email: string, { conversations = [], directory = [] }: Sources): string | null {
  const wanted = email.trim().toLowerCase()
  if (!wanted) return null
  for (const { participants = [] } of conversations) {
    for (const { avatar_url: url, member_email } of participants) {
      if (url && member_email.toLowerCase() === wanted) return url
    }
  }
  return directory.find(member => member.email.toLowerCase() === wanted)?.avatar_url || null
}
