/** The document inside an artifact page, as `normalizeArtifact` answers it. What is optional is there only with a value. */

export const ARTIFACT_SCHEMA = 'zelto.artifact/v1'

export const formats = ['html', 'markdown', 'svg', 'code', 'plan', 'table'] as const
export type ArtifactFormat = (typeof formats)[number]

export const kinds = ['plan', 'design', 'document', 'diagram', 'app', 'code', 'data'] as const
export type ArtifactKind = (typeof kinds)[number]

export const taskStatuses = ['todo', 'doing', 'done', 'blocked'] as const
export type TaskStatus = (typeof taskStatuses)[number]

export const documentStatuses = ['draft', 'active', 'superseded', 'archived'] as const
export type DocumentStatus = (typeof documentStatuses)[number]

export const archiveReasons = ['outdated', 'superseded', 'done', 'duplicate', 'wrong', 'abandoned'] as const
export type ArchiveReason = (typeof archiveReasons)[number]

export const resourceLinkKinds = ['pr', 'run', 'task', 'page', 'doc', 'other'] as const
export type ResourceLinkKind = (typeof resourceLinkKinds)[number]

/** What a page may ask its host for live numbers of. */
export const liveDataBindings = [
  'owner.sources', 'owner.sales', 'owner.stock', 'owner.retention', 'owner.bestsellers', 'owner.channels',
  'owner.finance', 'owner.ar_aging', 'owner.gl', 'owner.catalog', 'owner.logistics', 'owner.service',
] as const
export type LiveDataBinding = (typeof liveDataBindings)[number]

export const sectionTypes = ['overview', 'design', 'decision', 'tasks', 'research', 'prototype', 'note'] as const
export type SectionType = (typeof sectionTypes)[number]

export const relationKinds = ['belongs_to', 'informs', 'implements', 'supersedes', 'references'] as const
export type RelationKind = (typeof relationKinds)[number]

export const activityEvents = ['claimed', 'handover', 'progress', 'status', 'released', 'blocked', 'finished'] as const
export type ActivityEventName = (typeof activityEvents)[number]

export const tabFormats = ['markdown', 'html', 'svg'] as const
export type TabFormat = (typeof tabFormats)[number]

export const changeKinds = ['pr', 'push', 'release'] as const
export type ChangeKind = (typeof changeKinds)[number]

export const changeStates = ['draft', 'open', 'merged', 'closed', 'pushed', 'published'] as const
export type ChangeState = (typeof changeStates)[number]

export const checkStates = ['passing', 'failing', 'pending', 'none'] as const
export type CheckState = (typeof checkStates)[number]

/** Whether the page has been brought up to date with a change. */
export const documentationMarks = ['pending', 'updated', 'skipped', 'failed', 'manual'] as const
export type DocumentationMark = (typeof documentationMarks)[number]

export const syncModes = ['off', 'record', 'ai'] as const
export type SyncMode = (typeof syncModes)[number]

/** Times are UTC, "2026-05-04T10:00:00.000Z", so they sort as texts. */
export type ArtifactDocument = {
  schema: typeof ARTIFACT_SCHEMA
  title: string
  kind: ArtifactKind
  format: ArtifactFormat
  summary: string
  content: string
  tasks: ArtifactTask[]
  task_key?: string
  epic?: string
  owner?: string
  status?: DocumentStatus
  archive?: ArchiveBlock
  tags?: string[]
  resource_links?: ResourceLink[]
  script_hosts?: string[]
  data?: { bindings: LiveDataBinding[] }
  product?: string
  area?: string
  sections?: ArtifactSection[]
  decisions?: ArtifactDecision[]
  relations?: ArtifactRelation[]
  reviewed_at?: string
  review_due?: string
  open_questions?: string[]
  /** Marks a document with any of the fields from `product` on. */
  contract?: 2
  /** Newest first. */
  changes?: ArtifactChange[]
  doc_sync?: DocSync
  /** Newest first. */
  activity?: ActivityEvent[]
  /** The label of the page's own tab. */
  body_tab?: string
  tabs?: ArtifactTab[]
  /** Of code. */
  language?: string
  /** Of a table, which always has them. */
  columns?: TableColumn[]
  rows?: TableRow[]
}

export type ArtifactTask = {
  id: string
  title: string
  status: TaskStatus
  detail: string
  updated_at?: string
  assignment?: StepAssignment
}

export type AgentRef = { id: string; name?: string; kind?: string; session?: string }

export type StepAssignment = { agent: AgentRef; claimed_at: string; lease_until: string; note?: string }

export type ActivityEvent = { at: string; event: ActivityEventName; agent?: AgentRef; step?: string; note?: string }

export type ArchiveBlock = { reason: ArchiveReason; at: string; note?: string; by?: string; superseded_by?: string }

export type ResourceLink = { kind: ResourceLinkKind; url: string; label: string }

export type ArtifactSection = {
  id: string
  type: SectionType
  title: string
  summary: string
  /** Markdown. */
  text: string
  /** Markup that belongs to the section, such as a prototype's. */
  content?: string
  hash: string
  reviewed_at?: string
}

export type ArtifactDecision = {
  id: string
  decision: string
  rationale?: string
  rejected_options?: { option: string; why?: string }[]
  evidence?: string[]
  review_trigger?: string
  decided_at?: string
  section_id?: string
}

/** `target` is a file id or a task key. */
export type ArtifactRelation = { kind: RelationKind; target: string; label?: string }

export type ArtifactTab = {
  id: string
  title: string
  format: TabFormat
  summary?: string
  content: string
  updated_at?: string
  /** The id of an agent. */
  updated_by?: string
  hash: string
}

export type ArtifactChange = {
  id: string
  kind: ChangeKind
  state: ChangeState
  checks: CheckState
  doc: DocumentationMark
  title: string
  url?: string
  repo?: string
  number?: number
  branch?: string
  author?: string
  sha?: string
  documented_sha?: string
  commits?: ChangeCommit[]
  doc_note?: string
  at?: string
  documented_at?: string
}

export type ChangeCommit = { sha: string; message: string; url?: string }

/** How the page is kept current with the changes. */
export type DocSync = { mode: SyncMode; sections?: string[]; repos?: string[]; updated_at?: string }

export type TableColumn = { key: string; label: string; align?: 'left' | 'right' | 'center'; numeric?: true }
export type TableRow = Record<string, string | number | boolean>

/** What a writer's operation did to a section or tab. */
export type PartChange = { id: string; op: 'add' | 'set' | 'append' | 'remove' }
