import type { PickedFile } from '../chat-core/api/types.ts'
import { pickedFile } from '../chat-core/attachments/transfer.ts'
import { sameAccount } from '../chat-core/chat/accountChange.ts'
import { useStores } from './stores.tsx'

/**
 * Lets the person choose files of the machine, `accept` as for a file input. Answers none when they changed their mind,
 * or when another account has opened meanwhile: the files aren't for that one.
 */
export function usePickFiles(): (accept?: string) => Promise<PickedFile[]> {
  const { chat } = useStores()
  return async (accept = '') => {
    const isCurrent = sameAccount(chat.getState)
    const files = await pick({ accept, multiple: true })
    return isCurrent() ? files : []
  }
}

export const pickFile = async (accept: string) => (await pick({ accept }))[0]

function pick(wishes: Partial<Pick<HTMLInputElement, 'accept' | 'multiple'>>): Promise<PickedFile[]> {
  return new Promise(resolve => {
    const input = Object.assign(document.createElement('input'), { type: 'file', ...wishes })
    input.addEventListener('change', () => resolve(Array.from(input.files ?? [], pickedFile)))
    input.addEventListener('cancel', () => resolve([]))
    input.click()
  })
}
