/** The parts of a page that agents can work with one by one: typed sections, decisions and relations. */
import {
  checkList, checkPartId, checkRecord, checkText, checkTime, checkWord, fail, isGiven, present, type Fields,
} from './fields.ts'
import { normalizeProduct } from './products.ts'
import { sectionHash } from './text.ts'
import {
  relationKinds, sectionTypes,
  type ArtifactDecision, type ArtifactDocument, type ArtifactRelation, type ArtifactSection,
} from './types.ts'

/**
 * Every field here can be missing from the result: normalizeContract answers {} for an input that
 * uses none of them.
 */
type Contract = Pick<
  ArtifactDocument,
  | 'product' | 'area' | 'sections' | 'decisions' | 'relations' | 'reviewed_at' | 'review_due' | 'open_questions'
  | 'contract'
>

/**
 * Runs the raw input through one check after another and answers the cleaned fields. The first
 * fault throws BrokenRule, so no half-checked contract gets out. Sections and decisions are both
 * normalized before they are compared, which means that the ids have been trimmed by then.
 */
export function normalizeContract(input: Fields): Contract {
  const product = isBlank(input.product) ? undefined : normalizeProduct(input.product)
  // Spaces count as no area here; checkPartId would refuse them as an invalid id.
  const area = isBlank(input.area) ? undefined : checkPartId(input.area, 'area')
  if (area && !product) fail('area: et område hører til et produkt. Oppgi product også.')
  const sections = normalizeSections(input.sections)
  const decisions = normalizeDecisions(input.decisions)
  const relations = normalizeRelations(input.relations)
  const sectionIds = new Set(sections.map(({ id }) => id))
  // A decision may stand without a section, but one that names a section needs it in the same
  // input. With sections a and b, section_id c fails. A missing section list counts as empty, so
  // then no decision can point anywhere.
  for (const { id, section_id: section } of decisions) {
    if (section && !sectionIds.has(section)) {
      fail(`decisions: «${id}» peker på seksjonen «${section}», som ikke finnes på siden.`)
    }
  }
  const contract = present({
    product,
    area,
    sections,
    decisions,
    relations,
    reviewed_at: checkTime(input.reviewed_at, 'reviewed_at'),
    review_due: checkTime(input.review_due, 'review_due'),
    open_questions: checkList(input.open_questions, 20, 'open_questions: maksimalt 20 spørsmål.')
      .map((question, index) => checkText(question, `open_questions[${index}]`, 500, true).trim()),
  })
  // Empty texts and lists are gone by now: { product: ' ', sections: [] } leaves no keys, so the
  // answer is {} without the marker. buildManifest reads a missing marker as 1.
  return Object.keys(contract).length > 0 ? { ...contract, contract: 2 } : {}
}

const isBlank = (value: unknown) => !isGiven(value) || (typeof value === 'string' && !value.trim())

export function normalizeSections(value: unknown): ArtifactSection[] {
  const ids = new Set<string>()
  return checkList(value, 200, 'sections: maksimalt 200 seksjoner.').map((entry, index) => {
    const field = `sections[${index}]`
    const section = checkRecord(entry, 'Ugyldig seksjon.')
    const id = checkPartId(section.id, `${field}.id`)
    // Compared after trimming but with case kept: "intro" and " intro " collide, "Intro" and
    // "intro" don't.
    if (ids.has(id)) {
      fail(
        `sections: «${id}» finnes to ganger. Seksjons-ID-er må være unike — de er adressen en patch og en sitering `
        + 'peker på.',
      )
    }
    ids.add(id)
    const type = checkWord(section.type, `${field}.type`, sectionTypes, 'note')
    // Text and content keep their outer whitespace, unlike title and summary. The limit counts
    // UTF-16 units, not bytes.
    const text = checkText(section.text, `${field}.text`, 204_800)
    const content = checkText(section.content, `${field}.content`, 204_800)
    if (!text.trim() && !content.trim()) fail(`${field}: en seksjon trenger tekst eller innhold.`)
    const title = checkText(section.title, `${field}.title`, 300, true).trim()
    // The hash covers type, title, text and content. A new summary or reviewed_at leaves it as it
    // was, so diffDocuments doesn't list such a section as changed.
    return {
      id,
      type,
      title,
      summary: checkText(section.summary, `${field}.summary`, 1000).trim(),
      text,
      ...present({ content }),
      hash: sectionHash([type, title, text, content].join('\n')),
      ...present({ reviewed_at: checkTime(section.reviewed_at, `${field}.reviewed_at`) }),
    }
  })
}

export function normalizeDecisions(value: unknown): ArtifactDecision[] {
  const ids = new Set<string>()
  return checkList(value, 100, 'decisions: maksimalt 100 beslutninger.').map((entry, index) => {
    const field = `decisions[${index}]`
    const given = checkRecord(entry, 'Ugyldig beslutning.')
    const id = checkPartId(given.id, `${field}.id`)
    if (ids.has(id)) fail(`decisions: «${id}» finnes to ganger.`)
    ids.add(id)
    const rejected = checkList(given.rejected_options, 20, `${field}.rejected_options: maksimalt 20 alternativer.`)
    const evidence = checkList(given.evidence, 20, `${field}.evidence: maksimalt 20 kilder.`)
    // The order of these fields matters: diffDocuments compares decisions as JSON text, so a
    // record built in another order would look changed.
    return {
      id,
      decision: checkText(given.decision, `${field}.decision`, 2000, true).trim(),
      ...present({
        rationale: checkText(given.rationale, `${field}.rationale`, 4000).trim(),
        rejected_options: rejected.map((option, at) => normalizeRejected(option, `${field}.rejected_options[${at}]`, at)),
        evidence: evidence.map((source, at) => checkText(source, `${field}.evidence[${at}]`, 500, true).trim()),
        review_trigger: checkText(given.review_trigger, `${field}.review_trigger`, 1000).trim(),
        decided_at: checkTime(given.decided_at, `${field}.decided_at`),
        section_id: isGiven(given.section_id) ? checkPartId(given.section_id, `${field}.section_id`) : undefined,
      }),
    }
  })
}

/**
 * A bare string is short for an option without a reason. 'SQLite' and { option: 'SQLite' } give
 * the same record, and switching between them shows up as no change.
 */
function normalizeRejected(value: unknown, field: string, index: number): { option: string; why?: string } {
  const rejected = typeof value === 'string' ? { option: value } : checkRecord(value, `Ugyldig rejected_options[${index}].`)
  const why = checkText(rejected.why, `${field}.why`, 2000).trim()
  return { option: checkText(rejected.option, `${field}.option`, 500, true).trim(), ...present({ why }) }
}

export function normalizeRelations(value: unknown): ArtifactRelation[] {
  const pairs = new Set<string>()
  return checkList(value, 50, 'relations: maksimalt 50 relasjoner.').map((entry, index) => {
    const field = `relations[${index}]`
    const relation = checkRecord(entry, 'Ugyldig relasjon.')
    const kind = checkWord(relation.kind, `${field}.kind`, relationKinds, 'references')
    const target = checkText(relation.target, `${field}.target`, 120, true).trim()
    if (/^[a-z]+:\/\//i.test(target)) {
      fail(`${field}.target: oppgi en file_id eller en oppgavenøkkel, ikke en lenke. Lenker hører i resource_links.`)
    }
    // A relation has no id; kind and target together identify it, and sectionLosses matches on the
    // same key. The label isn't part of it: the same target twice under one kind fails even with
    // different labels.
    const pair = `${kind}:${target}`
    if (pairs.has(pair)) fail(`relations: «${pair}» finnes to ganger.`)
    pairs.add(pair)
    return { kind, target, ...present({ label: checkText(relation.label, `${field}.label`, 200).trim() }) }
  })
}
