import { pickedFile } from '../../chat-core/attachments/transfer.ts'
import type { PickedFile } from '../../chat-core/api/types.ts'

/** Lets the person choose files of the machine. Answers none when they changed their mind. */
export function pickFiles(): Promise<PickedFile[]> {
  return new Promise(resolve => {
    const input = document.createElement('input')
    input.type = 'file'
    input.multiple = true
    input.addEventListener('change', () => resolve(Array.from(input.files ?? [], pickedFile)))
    input.addEventListener('cancel', () => resolve([]))
    input.click()
  })
}
