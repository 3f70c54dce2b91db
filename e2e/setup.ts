import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestProject } from 'vitest/node'
import { ensureDisplay } from '../runtime/machine/display.ts'
import { startProgram } from './support/programs.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    /** The data folder of the workspace that all tests share. */
    workspace: string
  }
}

/** One display and one workspace for all tests; each test has people, conversations and profiles of its own. */
export default async function setup(project: TestProject) {
  await ensureDisplay()
  const data = mkdtempSync(join(tmpdir(), 'zelto-workspace-'))
  const workspace = await startProgram('build/workspace.js', ['--data', data], {}, /listens on port/)
  project.provide('workspace', data)
  return async () => {
    await workspace.stop()
    rmSync(data, { recursive: true, force: true })
  }
}
