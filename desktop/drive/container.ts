/** The two files that the app shares with its extension in Finder, in the folder that macOS keeps for both. */
import { execFile } from 'node:child_process'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { MAC_BUNDLE, MAC_TEAM } from '../../common/settings.ts'
import { replaceFile } from '../replaceFile.ts'

const containerOf = (home: string, bundle: string) =>
  join(home, 'Library', 'Group Containers', `${MAC_TEAM}.group.${bundle}`)

/** Where the extension finds the bridge; it holds the token. */
export const bridgeFile = (home: string, bundle: string) => join(containerOf(home, bundle), 'drive-bridge.json')

/** Tells the extension to read everything anew when its number changes. */
export const generationFile = (home: string, bundle: string) => join(containerOf(home, bundle), 'drive-generation.json')

/** The app's own identifier: builds of other makers have another, and with it another folder. */
export async function hostBundle(executable: string, environment: NodeJS.ProcessEnv): Promise<string> {
  return environment['ZELTO_FP_HOST_BUNDLE_ID'] || (await packagedBundle(executable)) || MAC_BUNDLE
}

async function packagedBundle(executable: string): Promise<string | null> {
  const list = join(dirname(dirname(executable)), 'Info.plist')
  try {
    const { stdout } = await promisify(execFile)('/usr/bin/plutil', ['-extract', 'CFBundleIdentifier', 'raw', list])
    return /^[\w.-]+$/.test(stdout.trim()) ? stdout.trim() : null
  } catch {
    return null
  }
}

export function nextGeneration(previous: unknown): string {
  const number = Number.parseInt(String(previous), 10)
  return Number.isSafeInteger(number) && number >= 0 ? String(number + 1) : '1'
}

/** Two of them must not overlap. */
export async function bumpGeneration(file: string): Promise<string> {
  const previous = await readFile(file, 'utf8').then(text => JSON.parse(text)?.generation as unknown).catch(() => null)
  const generation = nextGeneration(previous)
  await mkdir(dirname(file), { recursive: true })
  await replaceFile(file, JSON.stringify({ generation }), 0o644)
  return generation
}
