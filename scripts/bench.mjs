/**
 * `npm run bench [NAME]`: runs the measurements of `bench/`, each a module whose default export measures and answers
 * rows of what was measured, the value, and the aim that it is held against.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { command } from './support/command.mjs'
import { ROOT } from './support/paths.mjs'
import { build, installPackages, installPrograms } from './support/setUp.mjs'

command(async () => {
  await installPackages()
  await installPrograms()
  await build('programs', 'pages')
  const { runnerImport } = await import('vite')
  const chosen = process.argv[2] ?? ''
  const files = readdirSync(join(ROOT, 'bench')).filter(file => file.endsWith('.bench.ts') && file.includes(chosen))
  let missed = 0
  for (const file of files) {
    const { module } = await runnerImport(join(ROOT, 'bench', file), { configFile: false, root: ROOT })
    for (const { what, value, aim, reached } of await module.default()) {
      console.log(`${reached ? '✓' : '✗'} ${what}: ${value} (aim: ${aim})`)
      if (!reached) missed++
    }
  }
  return missed === 0 ? 0 : 1
})
