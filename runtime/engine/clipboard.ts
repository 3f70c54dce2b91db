import type { Platform } from '../../desktop/platform.ts'
import type { Image } from './images.ts'
import type { PageContents } from './webContents.ts'

/** The system's clipboard, which the engine opens to its pages alone. */
export function createClipboard(page: () => PageContents): Platform['clipboard'] {
  return {
    readText: () => page().readClipboard(),
    writeText: text => page().evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`),
    clear: () => page().evaluate(`navigator.clipboard.writeText('')`),
    writeImage: image => page().evaluate(`(${copyPicture})("${(image as Image).bytes.toString('base64')}")`),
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
