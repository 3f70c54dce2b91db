import { createHash } from 'node:crypto'
import { accessSync, constants, existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { execFileSync } from 'node:child_process'
import { Complaint, runSilently } from './command.mjs'
import { withLock } from './lock.mjs'
import { ROOT } from './paths.mjs'

/** Installs the packages of `package-lock.json` where they are missing or of another version. */
export async function installPackages() {
  if (packagesAreThere()) return
  await withLock('set-up', async () => {
    if (packagesAreThere()) return
    const options = { shell: process.platform === 'win32' }
    await step('Installing packages', 'npm', ['ci', '--no-audit', '--no-fund'], options)
  })
}

function packagesAreThere() {
  const wanted = readPackages('package-lock.json')
  const installed = readPackages('node_modules/.package-lock.json')
  return Object.entries(wanted).every(
    ([path, { version, optional }]) => path === '' || optional || installed[path]?.version === version,
  )
}

/**
 * @param {string} file
 * @returns {Record<string, { version: string, optional?: boolean }>}
 */
function readPackages(file) {
  try {
    return JSON.parse(readFileSync(join(ROOT, file), 'utf8')).packages
  } catch (error) {
    if (error.code === 'ENOENT') return {}
    throw error
  }
}

/** What the app needs on a Linux machine without Electron's binary: Debian's package, and how to see that it is there. */
const SYSTEM_PACKAGES = [
  { name: 'chromium', isThere: hasEngine },
  // Debian keeps the engine's languages in a package of their own.
  {
    name: 'chromium-l10n',
    isThere: () => existsSync('/usr/lib/chromium/locales/nb.pak') || (hasEngine() && !existsSync('/usr/lib/chromium/locales')),
  },
  { name: 'xvfb', isThere: () => hasProgram('Xvfb') || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY) },
  { name: 'dbus', isThere: () => hasProgram('dbus-daemon') },
  { name: 'gnome-keyring', isThere: () => hasProgram('gnome-keyring-daemon') },
  { name: 'fontconfig', isThere: () => hasProgram('fc-list') },
  { name: 'fonts-noto-color-emoji', isThere: hasEmoji },
]

/** Installs the system's programs that are missing, where this command may do that. */
export async function installPrograms() {
  if (process.platform !== 'linux') return
  const missing = SYSTEM_PACKAGES.filter(({ isThere }) => !isThere()).map(({ name }) => name)
  if (missing.length === 0) return
  if (!hasProgram('apt-get')) throw new Complaint(`Missing on this machine: ${missing.join(', ')}. Install them first.`)
  if (process.getuid?.() !== 0) {
    throw new Complaint(`Missing on this machine. Install first:\n  sudo apt-get install ${missing.join(' ')}`)
  }
  await withLock('set-up', async () => {
    const options = { env: { DEBIAN_FRONTEND: 'noninteractive' } }
    await step("Reading the list of the system's packages", 'apt-get', ['update'], options)
    const settings = ['-y', '--no-install-recommends', '-o', 'DPkg::Lock::Timeout=300']
    await step(`Installing ${missing.join(', ')}`, 'apt-get', ['install', ...settings, ...missing], options)
  })
}

/** Fetches Electron's binary. Its package brings the way to it, and does nothing when it is there. */
export const installElectron = () =>
  withLock('set-up', () => step('Fetching Electron, some 100 MB', process.execPath, ['node_modules/electron/install.js']))

function hasEngine() {
  const names = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
  return Boolean(process.env.ZELTO_ENGINE) || hasProgram(...names)
}

/** @param {string[]} names */
function hasProgram(...names) {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return names.some(name => folders.some(folder => isExecutable(join(folder, name))))
}

/** @param {string} file */
function isExecutable(file) {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}

function hasEmoji() {
  return hasProgram('fc-list') && execFileSync('fc-list', [':color=true'], { encoding: 'utf8' }) !== ''
}

/** The folders and files that each part of `build/` is made from. */
const SOURCES = {
  pages: ['renderer', 'chat-ui', 'chat-core', 'common', 'resources', 'vite.config.ts'],
  programs: [
    'desktop', 'runtime', 'workspace-server', 'artifacts', 'chat-core', 'common', 'vite.node.config.ts',
    'vite.preload.config.ts', 'vite.guest.config.ts', 'vite.picker.config.ts',
  ],
}

/**
 * Builds the parts whose sources changed since their last build.
 *
 * @param {(keyof typeof SOURCES)[]} parts
 */
export async function build(...parts) {
  if (parts.every(isBuilt)) return
  await withLock('set-up', async () => {
    const changed = parts.filter(part => !isBuilt(part))
    if (changed.length === 0) return
    const marks = changed.map(part => [part, sourceMark(part)])
    await step(`Building the ${changed.join(' and the ')}`, process.execPath, ['scripts/build.mjs', ...changed])
    for (const [part, mark] of marks) writeFileSync(markFile(part), mark)
  })
}

/** @param {keyof typeof SOURCES} part */
function isBuilt(part) {
  const mark = statSync(markFile(part), { throwIfNoEntry: false }) && readFileSync(markFile(part), 'utf8')
  return mark === sourceMark(part)
}

/** @param {string} part */
function markFile(part) {
  mkdirSync(join(ROOT, 'build'), { recursive: true })
  return join(ROOT, 'build', `.${part}`)
}

/** @param {keyof typeof SOURCES} part */
function sourceMark(part) {
  const hash = createHash('sha256')
  for (const source of [...SOURCES[part], 'package-lock.json']) {
    for (const file of filesOf(join(ROOT, source))) {
      if (/\.test\.tsx?$|\.md$/.test(file)) continue
      const { mtimeMs, size } = statSync(file)
      hash.update(`${file} ${mtimeMs} ${size}\n`)
    }
  }
  return hash.digest('hex')
}

/** @param {string} path */
function filesOf(path) {
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found?.isDirectory()) return found ? [path] : []
  return readdirSync(path, { recursive: true }).sort().map(file => join(path, String(file)))
}

/**
 * One step of the set-up. It goes to the error output, since a command's own output may be read by a program.
 *
 * @param {string} name
 * @param {string} program
 * @param {string[]} args
 * @param {import('node:child_process').SpawnOptions} [options]
 */
async function step(name, program, args, options) {
  console.error(`${name} …`)
  const { code, said } = await runSilently(program, args, options)
  if (code !== 0) throw new Complaint(`${said}\n\n${name} failed; the reason stands above.`)
}
