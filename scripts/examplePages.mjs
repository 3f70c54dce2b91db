/**
 * `node scripts/examplePages.mjs`: draws the example artifact pages of the local workspace, which may not know the engine
 * that draws them. Run it after a change of that engine.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { runnerImport } from 'vite'
import { ROOT } from './support/paths.mjs'

/** The workspace moves all times on by as much as has passed since. */
const DRAWN_AT = new Date('2026-06-01T08:00:00.000Z')

/** @param {string} file */
const load = async file => (await runnerImport(join(ROOT, 'chat-core/artifacts', file), { configFile: false, root: ROOT })).module

const { exampleArtifacts } = await load('testing/examples.ts')
const { renderArtifactPage } = await load('page/page.ts')
for (const [name, document] of Object.entries(exampleArtifacts(DRAWN_AT))) {
  writeFileSync(join(ROOT, 'workspace-server/sample/pages', `${name}.html`), renderArtifactPage(document, DRAWN_AT))
}
