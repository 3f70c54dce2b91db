import type { PickedFile } from '../chat-core/api/types.ts'
import { pickedFile } from '../chat-core/attachments/transfer.ts'

/** Lets the person choose files of the machine, `accept` as for a file input. Answers none when they changed their mind. */
export const pickFiles = (accept = '') => pick({ accept, multiple: true })

export const pickFile = async (accept: string) => (await pick({ accept }))[0]

function pick(wishes: Partial<Pick<HTMLInputElement, 'accept' | 'multiple'>>): Promise<PickedFile[]> {
  return new Promise(resolve => {
    const input = Object.assign(document.createElement('input'), { type: 'file', ...wishes })
    input.addEventListener('change', () => resolve(Array.from(input.files ?? [], pickedFile)))
    input.addEventListener('cancel', () => resolve([]))
    input.click()
  })
}
