import type { PickedFile } from '../api/types.ts'

/** Cameras make pictures much larger than any screen shows them. Above these they are made smaller. */
const LONGEST_EDGE = 2048
const MANY_BYTES = 1_500_000
const QUALITY = 0.85
const SCALABLE = new Set(['image/jpeg', 'image/png', 'image/webp', 'image/bmp'])

/**
 * A large picture as a smaller JPEG; any other file, and one that this wouldn't make smaller, as it is. A picture gets
 * its measures too, so that nobody's thread jumps when it has loaded.
 */
export async function prepareImage(file: PickedFile): Promise<PickedFile> {
  const { blob, type, size = 0, width, height } = file
  const isLarge = (longest: number) => SCALABLE.has(type) && (size > MANY_BYTES || longest > LONGEST_EDGE)
  const isReady = width && height && !isLarge(Math.max(width, height))
  if (!blob || !type.startsWith('image/') || isReady || typeof createImageBitmap === 'undefined') return file
  try {
    const picture = await createImageBitmap(blob)
    try {
      const measured = { ...file, width: picture.width, height: picture.height }
      if (!isLarge(Math.max(picture.width, picture.height)) || typeof OffscreenCanvas === 'undefined') return measured
      const scaled = fitWithin(picture.width, picture.height, LONGEST_EDGE)
      const smaller = await drawJpeg(picture, scaled)
      if (!smaller?.size || (size && smaller.size >= size)) return measured
      return { ...file, ...scaled, blob: smaller, name: jpegFileName(file.name), type: 'image/jpeg', size: smaller.size }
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
