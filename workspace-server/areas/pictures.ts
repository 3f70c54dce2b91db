/** Pictures that anybody may see, from an origin of their own: those of posts, and of pages that messages link to. */
import { photo } from '../sample/files.ts'

const PICTURES_ORIGIN = 'https://bilder.zelto.localhost'

/** `hue` from 0 to 100 changes the icing. */
export const cakePicture = (hue: number) => `${PICTURES_ORIGIN}/kake-${hue}.png`

export const isPictureAddress = (url: string) => url.startsWith(`${PICTURES_ORIGIN}/`)

export function servePicture(request: Request): Response {
  const [, hue] = /^\/kake-(\d{1,3})\.png$/.exec(new URL(request.url).pathname) ?? []
  if (!hue) return new Response('Bildet finnes ikke.', { status: 404 })
  const { bytes, contentType } = photo('kake.png', Number(hue) / 100)
  return new Response(new Uint8Array(bytes), { headers: { 'Content-Type': contentType } })
}
