/** Pictures and documents for the example conversations, drawn here so that the repository holds none. */
import { crc32, deflateSync } from 'node:zlib'

export type SampleFile = { name: string; contentType: string; bytes: Uint8Array; width?: number; height?: number }

/** A cake on a table; `hue` from 0 to 1 changes its icing. */
export function photo(name: string, hue: number, width = 480): SampleFile {
  // Must come out whole, so `width` has to be a multiple of 4: 480 gives 360.
  const height = (width * 3) / 4
  // Each row is one filter byte followed by three bytes per pixel. The zeros from `alloc` already
  // mean "no filter", so only the pixels are written.
  const rows = Buffer.alloc((width * 3 + 1) * height)
  // Three cosines a third of a turn apart, each between 60 and 240. Hue 0 gives about 240, 105,
  // 105, and hue 1 gives the same again.
  const icing = [0, 1, 2].map(part => 150 + 90 * Math.cos(2 * Math.PI * (hue + part / 3)))
  for (let row = 0; row < height; row++) {
    const line = row * (width * 3 + 1) + 1
    const y = (row * 480) / width
    for (let column = 0; column < width; column++) {
      const x = (column * 480) / width
      const cake = ((x - 240) / 150) ** 2 + ((y - 215) / 70) ** 2 < 1
      const top = ((x - 240) / 150) ** 2 + ((y - 170) / 60) ** 2 < 1
      const table = y > 240
      for (let part = 0; part < 3; part++) {
        // The order decides what lies in front: icing, cake, table, wall.
        const shade = top ? icing[part]! : cake ? 120 - part * 35 : table ? 190 - part * 25 : 235 - y / 4 - part * 8
        rows[line + column * 3 + part] = shade
      }
    }
  }
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 2, 0, 0, 0], 8)
  const bytes = Buffer.concat([
    Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]),
    pngPart('IHDR', header),
    pngPart('IDAT', deflateSync(rows, { level: 1 })),
    pngPart('IEND', Buffer.alloc(0)),
  ])
  return { name, contentType: 'image/png', bytes, width, height }
}

function pngPart(type: string, data: Buffer): Buffer {
  const part = Buffer.alloc(data.length + 12)
  part.writeUInt32BE(data.length, 0)
  part.write(type, 4, 'latin1')
  data.copy(part, 8)
  // The checksum covers type and data, but neither the length before them nor its own four bytes,
  // so it must be computed last.
  part.writeUInt32BE(crc32(part.subarray(4, -4)), part.length - 4)
  return part
}

/** A table that every program for spreadsheets opens. */
export const table = (name: string, rows: string[][]): SampleFile =>
  ({ name, contentType: 'text/csv', bytes: Buffer.from(`\uFEFF${rows.map(row => row.join(';')).join('\r\n')}`) })

/** One page of plain lines. */
export function document(name: string, lines: string[]): SampleFile {
  const escaped = lines.map(line => `(${line.replaceAll(/[\\()]/g, found => `\\${found}`)}) Tj T*`)
  const content = `BT /F1 14 Tf 20 TL 60 780 Td ${escaped.join('\n')} ET`
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>',
  ]
  let text = '%PDF-1.4\n'
  // Offsets count characters, which equal bytes only because the text is finally written as
  // latin1. The first object starts at 9, right after the header line, giving '0000000009 00000 n
  // ' and a line break: exactly the 20 bytes that an entry must have.
  const places = objects.map((object, index) => {
    const at = text.length
    text += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${String(at).padStart(10, '0')} 00000 n \n`
  })
  const start = text.length
  text += `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${places.join('')}`
  text += `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${start}\n%%EOF\n`
  return { name, contentType: 'application/pdf', bytes: Buffer.from(text, 'latin1') }
}
