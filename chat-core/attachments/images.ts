import type { PickedFile } from '../api/types.ts'

/** Cameras make pictures much larger than any screen shows them. Above these they are made smaller. */
const LONGEST_EDGE = 2048
const MANY_BYTES = 1_500_000
const QUALITY = 0.85
const SCALABLE = new Set(['image/jpeg', 'image/png', 'image/webp', 'image/bmp'])

/** A large picture as a smaller JPEG; any other file, and one that this wouldn't make smaller, as it is. */
export async function prepareImage(file: PickedFile): Promise<PickedFile> {
  const { blob, type, size = 0, width = 0, height = 0 } = file
  const isLarge = size > MANY_BYTES || Math.max(width, height) > LONGEST_EDGE
  if (!blob || !SCALABLE.has(type) || !isLarge) return file
  if (typeof createImageBitmap === 'undefined' || typeof OffscreenCanvas === 'undefined') return file
  try {
    const picture = await createImageBitmap(blob)
    try {
      const scaled = fitWithin(picture.width, picture.height, LONGEST_EDGE)
      const smaller = await drawJpeg(picture, scaled)
      if (!smaller?.size || (size && smaller.size >= size)) return file
      const name = jpegFileName(file.name)
      return { ...file, ...scaled, blob: smaller, name, type: 'image/jpeg', size: smaller.size }
    } finally {
      picture.close()
    }
  } catch {
    // A picture that this page can't read may still be one for somebody else's.
    return file
  }
}

async function drawJpeg(picture: ImageBitmap, { width, height }: { width: number; height: number }) {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')
  if (!context) return null
  // A JPEG has no transparency and would show it black.
  context.fillStyle = '#fff'
  context.fillRect(0, 0, width, height)
  context.drawImage(picture, 0, 0, width, height)
  return canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY })
}

export function fitWithin(width: number, height: number, longest: number): { width: number; height: number } {
  const scale = Math.min(1, longest / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

export const jpegFileName = (name: string) => `${name.replace(/\.[a-z\d]+$/i, '') || 'bilde'}.jpg`
