/**
 * `npm test`: installs what is missing, then types, lint, unit tests and the whole app in a real engine. The platform
 * that drives the engine is for Linux alone, so other systems go without its tests.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { command, runSilently } from './support/command.mjs'
import { build, installPackages, installPrograms } from './support/setUp.mjs'

const count = { passed: 0, failed: 0 }

command(async () => {
  await installPackages()
  await installPrograms()
  const checks = await Promise.all([
    check('Types', 'typescript/bin/tsc', '--noEmit'),
    check('Lint', 'oxlint/bin/oxlint', '--deny-warnings'),
    tests('Unit tests', 'unit'),
    buildApp(),
  ])
  // The whole app comes last and alone. Each of its tests runs several browser engines, so fewer go side by side.
  if (process.platform !== 'linux') console.log('– The whole app and runtime/: left out, since their tests run on Linux alone')
  else if (checks.at(-1)) checks.push(await tests('The whole app', 'e2e', '--maxWorkers=50%'))
  console.log(`\n${count.passed} passed, ${count.failed} failed`)
  return checks.includes(false) ? 1 : 0
})

/**
 * Runs a check, tells how it went and shows what a failed one said.
 *
 * @param {string} name
 * @param {string} script
 * @param {string[]} args
 * @returns {Promise<boolean>} whether it passed
 */
async function check(name, script, ...args) {
  const began = performance.now()
  const { code, said } = await runSilently(process.execPath, [join('node_modules', script), ...args])
  const seconds = ((performance.now() - began) / 1000).toFixed(1)
  if (code !== 0) console.log(`\n${said}\n`)
  console.log(`${code === 0 ? '✓' : '✗'} ${name} (${seconds} s)`)
  return code === 0
}

/** @returns {Promise<boolean>} whether it worked */
async function buildApp() {
  try {
    await build('programs', 'pages')
    return true
  } catch (error) {
    console.log(error.message)
    return false
  }
}

/**
 * @param {string} name
 * @param {string} project
 * @param {string[]} options
 */
async function tests(name, project, ...options) {
  const folder = mkdtempSync(join(tmpdir(), 'zelto-tests-'))
  const report = join(folder, 'report.json')
  try {
    const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`]
    const passed = await check(name, 'vitest/vitest.mjs', 'run', '--project', project, ...options, ...reporters)
    addCounts(JSON.parse(readFileSync(report, 'utf8')))
    return passed
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

function addCounts({ numPassedTests, numFailedTests, testResults }) {
  // A file that can't even be loaded has no tests to count.
  const unloaded = testResults.filter(({ status, assertionResults }) => status === 'failed' && assertionResults.length === 0)
  count.passed += numPassedTests
  count.failed += numFailedTests + unloaded.length
}
