/** Which build of the app is running. */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'

export type BuildStamp = { sha: string; shortSha: string; dirty: boolean; branch: string | null; builtAt: string }

/** Reads what the build wrote beside the built program; null when it wrote nothing usable. */
export function readBuildStamp(dir: string): BuildStamp | null {
  let stored: unknown
  try {
    stored = JSON.parse(readFileSync(join(dir, 'build-info.json'), 'utf8'))
  } catch {
    return null
  }
  const { sha, shortSha, dirty, branch, builtAt } = (stored ?? {}) as Record<string, unknown>
  if (typeof sha !== 'string' || typeof builtAt !== 'string') return null
  return {
    sha,
    shortSha: typeof shortSha === 'string' ? shortSha : sha.slice(0, 7),
    dirty: dirty === true,
    branch: typeof branch === 'string' ? branch : null,
    builtAt,
  }
}

export function buildLabel(stamp: BuildStamp | null): string {
  if (!stamp) return 'ukjent'
  return stamp.dirty ? `${stamp.shortSha}-dirty` : stamp.shortSha
}

export function describeBuild(stamp: BuildStamp | null): string {
  return [buildLabel(stamp), stamp?.builtAt, stamp?.branch].filter(Boolean).join(' · ')
}
