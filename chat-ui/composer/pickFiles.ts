import { pickedFile } from '../../chat-core/attachments/transfer.ts'
import type { PickedFile } from '../../chat-core/api/types.ts'

/** Lets the person choose files of the machine. Answers none when they changed their mind. */
export const pickFiles = () => pick({ multiple: true })

/** Lets the person choose one file, of the types that a file input's `accept` names. */
export const pickFile = async (accept: string) => (await pick({ accept }))[0]

function pick(wishes: Partial<Pick<HTMLInputElement, 'accept' | 'multiple'>>): Promise<PickedFile[]> {
  return new Promise(resolve => {
    const input = Object.assign(document.createElement('input'), { type: 'file', ...wishes })
    input.addEventListener('change', () => resolve(Array.from(input.files ?? [], pickedFile)))
    input.addEventListener('cancel', () => resolve([]))
    input.click()
  })
}
