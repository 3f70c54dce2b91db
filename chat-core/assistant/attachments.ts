/** What stands under an answer's text. */
import type { AssistantMessage } from '../api/assistant.ts'
import { isRecord } from '../values.ts'
import {
  isImageData, sanitizeArtifactRef, sanitizeChartSpec, sanitizeOperation, sanitizeResearch, sanitizeScreen,
  sanitizeUiBlock, type AnswerScreen, type ArtifactRef, type ChartSpec, type OperationProposal, type ResearchLink,
  type UiBlock,
} from './content.ts'

/** One part as it was stored, in the order in which they are drawn. */
export type RawPart = { kind: keyof typeof readers; value: unknown }
export type AnswerPart =
  | { kind: 'image'; value: string }
  | { kind: 'chart'; value: ChartSpec }
  | { kind: 'block'; value: UiBlock }
  | { kind: 'screen'; value: AnswerScreen }
  | { kind: 'artifact'; value: ArtifactRef }
  | { kind: 'research'; value: ResearchLink }
  | { kind: 'operation'; value: OperationProposal }

const readers = {
  image: (value: unknown) => (isImageData(value) ? value : null),
  chart: sanitizeChartSpec,
  block: sanitizeUiBlock,
  screen: sanitizeScreen,
  artifact: sanitizeArtifactRef,
  research: sanitizeResearch,
  operation: sanitizeOperation,
}

type Parts = Pick<
  AssistantMessage,
  'images' | 'charts' | 'blocks' | 'screens' | 'artifacts' | 'research' | 'operations' | 'proposal' | 'cancelled'
>

export function partsOf({ artifacts, blocks, charts, images, operations, research, screens }: Parts): RawPart[] {
  const all = (kind: RawPart['kind'], values: unknown): RawPart[] =>
    Array.isArray(values) ? values.map((value: unknown) => ({ kind, value })) : []
  return [
    ...all('image', images),
    ...all('chart', charts),
    ...all('block', blocks),
    ...all('screen', screens),
    ...all('artifact', artifacts),
    ...all('research', research ? [research] : []),
    ...all('operation', operations),
  ]
}

/** Null for what can't be drawn. */
export function readPart({ kind, value }: RawPart): AnswerPart | null {
  const read = readers[kind](value)
  return read === null ? null : ({ kind, value: read } as AnswerPart)
}

export const hasProposal = ({ cancelled, proposal }: Parts) => isRecord(proposal) && !cancelled

export const hasAnswerAttachments = (message: Parts): boolean =>
  hasProposal(message) || partsOf(message).some(part => readPart(part) !== null)
