import { X509Certificate } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openCertificate } from './certificate.ts'

let folder: string
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'certificate-'))))
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

test('a certificate stays as long as it can be used, and no longer', () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 30 * 86_400_000 })
  const tooEarly = openCertificate(folder)
  expect(openCertificate(folder)).toEqual(tooEarly)

  vi.useRealTimers()
  const { cert } = openCertificate(folder)
  expect(Date.parse(new X509Certificate(cert).validFrom)).toBeLessThan(Date.now())

  for (const file of ['certificate.pem', 'certificate-key.pem']) {
    writeFileSync(join(folder, file), '-----BEGIN')
    const anew = openCertificate(folder)
    expect(openCertificate(folder)).toEqual(anew)
  }
})
