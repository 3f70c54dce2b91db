import type { ClipboardItem, Platform } from '../../desktop/platform.ts'
import type { PageContents } from './webContents.ts'

/** One thing for the clipboard, as the desktop process makes it. */
export class CopiedItem implements ClipboardItem {
  readonly contents: Record<string, Blob>

  constructor(contents: Record<string, Blob>) {
    this.contents = contents
  }

  get types(): string[] {
    return Object.keys(this.contents)
  }

  async getType(type: string): Promise<Blob> {
    return this.contents[type]!
  }
}

/** The system's clipboard, which the engine opens to its pages alone. */
export function createClipboard(page: () => PageContents): Platform['clipboard'] {
  return {
    readText: () => page().readClipboard(),
    writeText: text => page().evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`),
    clear: () => page().evaluate(`navigator.clipboard.writeText('')`),
    read: () => Promise.reject(new Error('Only texts can be read here')),
    async write([item]) {
      const picture = (item as CopiedItem).contents['image/png']
      if (!picture) throw new Error('Only pictures can be copied here')
      const bytes = Buffer.from(await picture.arrayBuffer())
      await page().evaluate(`(${copyPicture})("${bytes.toString('base64')}")`)
    },
  }
}

/** Runs in the page. Rejects when the bytes are no picture. */
async function copyPicture(base64: string): Promise<void> {
  const bytes = Uint8Array.from(atob(base64), character => character.charCodeAt(0))
  const picture = await createImageBitmap(new Blob([bytes]))
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  canvas.getContext('2d')!.drawImage(picture, 0, 0)
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': canvas.convertToBlob() })])
}
