/*
 * Turns the submitted form of a new post into plain values, or refuses it. The declared length is
 * tested first, then the files' number and sizes, then the text and poll; the files' bytes are
 * copied out only after that. Nothing is stored here.
 */
import { Refusal } from '../../core/answers.ts'
import type { Call } from '../../core/core.ts'
import { text } from '../../core/request.ts'
import { mimeTypeOf } from '../drive/form.ts'

export type PostFile = { name: string; contentType: string; bytes: Uint8Array; alt: string }
export type NewPost = { body: string; options: string[]; tags: string[]; files: PostFile[] }

const MOST_BYTES = 25 * 1024 * 1024
const MOST_FILES = 10

/** The form of a new post. The n-th description belongs to the n-th file. */
export async function readPostForm(c: Call): Promise<NewPost & { wall: string }> {
  // Tested before the form is parsed, as parsing reads the whole body. The limit is 262,244,000
  // bytes: ten full files and 100,000 for the rest. A missing header gives NaN, which passes, and
  // the checks below decide.
  if (Number(c.req.header('content-length')) > MOST_FILES * MOST_BYTES + 100_000) throw tooLarge()
  const form = await c.req.formData().catch(() => {
    throw new Refusal(400, 'Innlegget kom ikke helt fram.')
  })
  // Blank entries are dropped before counting, so a poll with "Ja" and an empty option has one
  // option and is refused.
  const lines = (name: string) => form.getAll(name).map(value => text(value).trim()).filter(Boolean)
  // Blanks are kept here, unlike in `lines`: dropping one would move the later descriptions to the
  // wrong files.
  const alts = form.getAll('file_alt').map(text)
  const sent = form.getAll('files').filter(value => value instanceof File)
  if (sent.length > MOST_FILES) throw new Refusal(400, 'Et innlegg kan ha høyst ti filer.')
  if (sent.some(({ size }) => size > MOST_BYTES)) throw tooLarge()

  const body = text(form.get('body')).trim()
  const options = lines('poll_option')
  if (!body && sent.length === 0) throw new Refusal(400, 'Innlegget er tomt.')
  if (options.length === 1) throw new Refusal(400, 'En avstemning trenger minst to alternativer.')
  if (options.length > 0 && !body) throw new Refusal(400, 'Skriv spørsmålet i teksten over.')
  const files = await Promise.all(sent.map(async (file, index) => ({
    name: file.name,
    contentType: mimeTypeOf(file.type),
    bytes: new Uint8Array(await file.arrayBuffer()),
    alt: alts[index] ?? '',
  })))
  return { wall: text(form.get('wall')), body, options, tags: lines('tag'), files }
}

const tooLarge = () => new Refusal(413, 'Filen er for stor (maks 25 MB)')
