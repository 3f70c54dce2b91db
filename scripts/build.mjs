/** `npm run build`: writes `build/`, whole or only the parts that are named. */
import { spawnSync } from 'node:child_process'
import { readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { ROOT } from './support/paths.mjs'

const CONFIGS = {
  pages: ['vite.config.ts'],
  programs: ['vite.preload.config.ts', 'vite.node.config.ts', 'vite.guest.config.ts', 'vite.picker.config.ts'],
}
const DAY = 24 * 60 * 60 * 1000

const parts = process.argv.length > 2 ? process.argv.slice(2) : Object.keys(CONFIGS)
// An app that is open still loads pieces of the build that it started from, so those stay for a day.
const options = { logLevel: 'warn', build: { emptyOutDir: false } }
await Promise.all(parts.flatMap(part => CONFIGS[part]).map(configFile => build({ configFile, ...options })))
if (parts.includes('pages')) removeOldFiles(join(ROOT, 'build/dist'))
if (parts.includes('programs')) writeStamp(join(ROOT, 'build/build-info.json'))

/** @param {string} folder */
function removeOldFiles(folder) {
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    const file = join(entry.parentPath, entry.name)
    if (entry.isFile() && Date.now() - statSync(file).mtimeMs > DAY) rmSync(file)
  }
}

/**
 * Says which commit this build comes from. Sources without their history give a build without a stamp.
 *
 * @param {string} file
 */
function writeStamp(file) {
  const sha = git('rev-parse', 'HEAD')
  if (!sha) return rmSync(file, { force: true })
  const branch = git('branch', '--show-current') || null
  const dirty = git('status', '--porcelain') !== ''
  writeFileSync(file, JSON.stringify({ sha, shortSha: sha.slice(0, 7), dirty, branch, builtAt: new Date().toISOString() }))
}

/** @param {string[]} args */
function git(...args) {
  const { status, stdout } = spawnSync('git', args, { cwd: ROOT, encoding: 'utf8' })
  return status === 0 ? stdout.trim() : null
}
