import { createFaults, type Faults } from './core/faults.ts'

/** Somebody of the example data, as `people.json` lists them. */
export type SamplePerson = {
  name: string
  email: string
  /** Drawn at the first start; the database keeps only a hash. */
  password: string
  phone: string
  /** Slugs of the companies the person works in. */
  companies: string[]
}

export type WorkspaceOptions = {
  /** The data folder. Without one everything lives in memory. */
  data?: string
  /** Milliseconds since the epoch; tests set their own time. */
  clock?: () => number
  /** `small` is ready at once and serves unit tests; `full` has the long thread and the long list. */
  seed?: 'small' | 'full'
}

export type Workspace = {
  /** Answers any request to `stage.`, `dev.`, `prod.`, `test.` and `files.zelto.localhost`. */
  fetch(request: Request): Promise<Response>
  people: readonly SamplePerson[]
  /** Signs a person in and answers the text of the `Cookie` header. */
  signIn(email: string): string
  /** Makes the workspace misbehave. */
  faults: Faults
  close(): void
}

export function createWorkspace(_options: WorkspaceOptions = {}): Workspace {
  return {
    fetch: () => Promise.resolve(Response.json({ error: 'Finnes ikke.' }, { status: 404 })),
    people: [],
    signIn: () => '',
    faults: createFaults(),
    close: () => undefined,
  }
}
