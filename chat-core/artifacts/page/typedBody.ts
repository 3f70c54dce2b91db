/** Sections, decisions and open questions, below whatever else the page shows. */
import type { ArtifactDecision, ArtifactDocument, ArtifactSection, SectionType } from '../document/types.ts'
import { renderMarkdown } from './markdown.ts'
import { escapeHtml, joinLines } from './markup.ts'

const typeLabels: Readonly<Record<SectionType, string>> = {
  overview: 'Oversikt', design: 'Design', decision: 'Beslutning', tasks: 'Oppgaver', research: 'Undersøkelse',
  prototype: 'Prototype', note: 'Notat',
}

export const typedBodyHtml = (document: ArtifactDocument): string =>
  joinLines([sectionsHtml(document), decisionsHtml(document), openQuestionsHtml(document)])

export function sectionsHtml({ sections = [] }: ArtifactDocument): string {
  const links = sections.map(({ id, title }) => `<li><a href="#section-${id}">${escapeHtml(title)}</a></li>`).join('')
  const contents = sections.length > 2 ? [`<nav class="toc" aria-label="Innhold"><ul>${links}</ul></nav>`] : []
  return joinLines([...contents, ...sections.map(sectionHtml)])
}

function sectionHtml({ id, type, title, summary, text, content }: ArtifactSection): string {
  const prototype = type === 'prototype' && content
    ? `<details><summary>Prototypens markup</summary><pre><code>${escapeHtml(content)}</code></pre></details>`
    : ''
  return `<section class="section" id="section-${id}"><div class="eyebrow">${typeLabels[type]}</div>`
    + `<h2>${escapeHtml(title)}</h2>${summary && `<p class="summary">${escapeHtml(summary)}</p>`}`
    + `${renderMarkdown(text)}${prototype}</section>`
}

export const decisionsHtml = ({ decisions = [] }: ArtifactDocument): string =>
  decisions.length > 0 ? `<h2>Beslutninger</h2>\n${joinLines(decisions.map(decisionHtml))}` : ''

function decisionHtml(
  { id, decision, rationale, rejected_options: rejected, review_trigger: trigger, evidence }: ArtifactDecision,
): string {
  const options = rejected?.map(({ option, why }) =>
    `<li><strong>Forkastet:</strong> ${escapeHtml(option)}${why ? ` — ${escapeHtml(why)}` : ''}</li>`)
  return [
    `<article class="decision" id="decision-${id}"><h3>${escapeHtml(decision)}</h3>`,
    rationale && `<div class="detail">${renderMarkdown(rationale)}</div>`,
    options && `<ul class="list">${options.join('')}</ul>`,
    trigger && `<p class="stamp">Vurder på nytt hvis: ${escapeHtml(trigger)}</p>`,
    evidence && `<p class="stamp">Kilder: ${evidence.map(escapeHtml).join(' · ')}</p>`,
    '</article>',
  ].filter(Boolean).join('')
}

export const openQuestionsHtml = ({ open_questions: questions = [] }: ArtifactDocument): string =>
  questions.length > 0
    ? `<h2>Åpne spørsmål</h2>\n<ul class="list">${questions.map(question => `<li>${escapeHtml(question)}</li>`).join('')}</ul>`
    : ''
