import { readFileSync } from 'node:fs'
import type { PlatformImage } from '../../desktop/platform.ts'

const SIGNATURES = ['89504e470d0a1a0a', 'ffd8ff']

/** A picture as its file; whoever shows it decodes and scales it. */
export class Image implements PlatformImage {
  readonly bytes: Buffer
  /** Where it lies, when it came from a file. */
  readonly path: string | undefined

  constructor(bytes: Buffer, path?: string) {
    this.bytes = bytes
    this.path = path
  }

  isEmpty(): boolean {
    const start = this.bytes.subarray(0, 8).toString('hex')
    return !SIGNATURES.some(signature => start.startsWith(signature))
  }

  resize(): Image {
    return this
  }

  /** The clipboard turns it into a PNG when it takes it. */
  toPNG(): Buffer {
    return this.bytes
  }

  toDataURL(): string {
    const type = this.bytes[0] === 0xff ? 'image/jpeg' : 'image/png'
    return `data:${type};base64,${this.bytes.toString('base64')}`
  }

  /** Only macOS colours a picture by itself. */
  setTemplateImage(): void {}
}

export const nativeImage = {
  createFromPath(path: string): Image {
    try {
      return new Image(readFileSync(path), path)
    } catch {
      return new Image(Buffer.alloc(0))
    }
  },
  createFromBuffer: (bytes: Buffer) => new Image(bytes),
}
