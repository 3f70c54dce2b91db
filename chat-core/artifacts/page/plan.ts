import { boardOf, minutesSince } from '../document/board.ts'
import { leaseState } from '../document/steps.ts'
import { stampOf } from '../document/text.ts'
import type { ActivityEventName, AgentRef, ArtifactDocument, ArtifactTask, TaskStatus } from '../document/types.ts'
import { renderMarkdown } from './markdown.ts'
import { escapeHtml, joinLines } from './markup.ts'

const statusLabels: Readonly<Record<TaskStatus, string>> = {
  todo: 'Planlagt', doing: 'Pågår', done: 'Fullført', blocked: 'Blokkert',
}

export function planHtml(document: ArtifactDocument, now = new Date()): string {
  const { tasks, content } = document
  const done = tasks.filter(({ status }) => status === 'done').length
  const progress = `${done} av ${tasks.length}`
  return joinLines([
    `<div class="progress" role="img" aria-label="${progress} fullført">`
      + `<div style="width:${(100 * done) / tasks.length}%"></div></div>`,
    agentsLineHtml(document, now),
    renderMarkdown(content),
    ...tasks.map(task => taskHtml(task, now)),
    trailHtml(document),
    `<footer>${progress} oppgaver fullført · Oppdater planen i Zelto for å lagre en ny versjon.</footer>`,
  ])
}

function taskHtml(task: ArtifactTask, now: Date): string {
  const { title, status, detail, updated_at: updated } = task
  return `<article class="task"><span class="status ${status}">${statusLabels[status]}</span>`
    + `<div><h2>${escapeHtml(title)}</h2>${holderLineHtml(task, now)}`
    + `${detail && `<div class="detail">${renderMarkdown(detail)}</div>`}`
    + `${updated ? `<p class="stamp">Oppdatert ${stampOf(updated)}</p>` : ''}</div></article>`
}

/** Who holds a step. The ages are those of the moment when the page is drawn. */
export function holderLineHtml({ assignment }: ArtifactTask, now = new Date()): string {
  if (!assignment) return ''
  const { agent, claimed_at: since, lease_until: until, note } = assignment
  const isHeld = leaseState(assignment, now) === 'held'
  const age = isHeld ? `i ${ageOf(since, now)}` : `festet utløp ${ageOf(until, now)} siden`
  return `<p class="holder${isHeld ? '' : ' stale'}">${agentHtml(agent)} · ${age}${note ? ` · ${escapeHtml(note)}` : ''}</p>`
}

const agentHtml = ({ id, name }: AgentRef) => `${name ? `${escapeHtml(name)} ` : ''}<code>${id}</code>`

function ageOf(time: string, now: Date): string {
  const minutes = minutesSince(time, now)
  return minutes < 60 ? `${minutes} min` : `${Math.round(minutes / 60)} t`
}

export function agentsLineHtml(document: ArtifactDocument, now = new Date()): string {
  const { held, stale, free, agents } = boardOf(document, { now })
  if (!held && !stale && !document.activity) return ''
  const parts = [
    held && `${held} steg er tatt av ${agents.length} ${agents.length === 1 ? 'agent' : 'agenter'}`,
    stale && `${stale} ${stale === 1 ? 'feste er utløpt' : 'fester er utløpt'}`,
    `${free} ${free === 1 ? 'steg er ledig' : 'steg er ledige'}`,
  ]
  return `<p class="agents-line">${parts.filter(Boolean).join(' · ')}</p>`
}

const verbs: Readonly<Record<ActivityEventName, string>> = {
  claimed: 'tok steget',
  handover: 'overtok steget',
  progress: 'skrev',
  status: 'flyttet status',
  released: 'ga fra seg steget',
  blocked: 'blokkerte',
  finished: 'fullførte',
}

/** The newest events. */
export function trailHtml({ activity = [] }: ArtifactDocument, count = 10): string {
  if (activity.length === 0) return ''
  const items = activity.slice(0, count).map(({ at, event, agent, step, note }) =>
    `<li><span class="stamp">${stampOf(at)}</span> <code>${agent?.id ?? '—'}</code> ${verbs[event]}`
    + `${step ? ` <em>${escapeHtml(step)}</em>` : ''}${note ? `: ${withoutParagraph(renderMarkdown(note))}` : ''}</li>`)
  return `<section class="zelto-activity"><h2>Siste hendelser</h2><ul class="trail">${items.join('')}</ul></section>`
}

/** One paragraph goes on in the line before it; several stay as they are. */
function withoutParagraph(html: string): string {
  const text = html.slice('<p>'.length, -'</p>'.length)
  return html === `<p>${text}</p>` && !text.includes('<p>') ? text : html
}
