/** `npm run workspace -- --data DIR --port N`: a local workspace alone. */
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { Complaint, command, run } from './support/command.mjs'
import { LOCAL } from './support/paths.mjs'
import { build, installPackages } from './support/setUp.mjs'

// The order matters: the packages must be there before the build that uses them, and the build
// writes the `build/workspace.js` that is run last.
command(async () => {
  const { data, port } = readOptions()
  await installPackages()
  await build('programs')
  return run(process.execPath, ['build/workspace.js', '--data', data, ...(port ? ['--port', port] : [])])
})

/**
 * `parseArgs` throws on an unknown option or a missing value, and either ends as the usage line.
 */
function readOptions() {
  try {
    const { values } = parseArgs({ options: { data: { type: 'string' }, port: { type: 'string' } } })
    return { data: resolve(values.data ?? `${LOCAL}/workspace`), port: values.port }
  } catch {
    throw new Complaint('Usage: npm run workspace -- --data DIR --port N')
  }
}
