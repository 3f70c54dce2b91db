import { bodyTabTitle } from '../document/tabs.ts'
import { stampOf } from '../document/text.ts'
import type { ArtifactDocument, ArtifactTab } from '../document/types.ts'
import { renderMarkdown } from './markdown.ts'
import { escapeHtml, joinLines } from './markup.ts'
import { tabBaseCss, tabLabelCss, tabPanelCss } from './styles.ts'

/** The page's own tab, which shows first. */
export const BODY_TAB = 'zelto-tab-doc'
export const CHANGES_TAB = 'zelto-tab-changes'
const inputIdOf = ({ id }: ArtifactTab) => `zelto-tab-t-${id}`
const panelIdOf = ({ id }: ArtifactTab) => `zelto-panel-${id}`

export const tabInput = (id: string): string =>
  `<input type="radio" class="zelto-tab" name="zelto-tab" id="${id}"${id === BODY_TAB ? ' checked' : ''}>`

/** `label` is text. */
export const tabLabel = (id: string, label: string): string => `<label for="${id}">${escapeHtml(label)}</label>`

/** `body` with the tabs beside it, and the change feed when there is one. The styles need them side by side. */
export function tabBarHtml(document: ArtifactDocument, body: string, feed?: { label: string; panel: string }): string {
  const { tabs = [] } = document
  const inputs = [BODY_TAB, ...tabs.map(inputIdOf), ...(feed ? [CHANGES_TAB] : [])].map(tabInput)
  const labels = [tabLabel(BODY_TAB, bodyTabTitle(document)), ...tabs.map(tab => tabLabel(inputIdOf(tab), tab.title))]
  return joinLines([
    ...inputs,
    `<nav class="zelto-tabbar" aria-label="Faner">${labels.join('')}${feed?.label ?? ''}</nav>`,
    body,
    ...tabs.map(tab => tabPanelHtml(document, tab)),
    feed?.panel,
  ])
}

export function tabPanelHtml(document: ArtifactDocument, tab: ArtifactTab): string {
  const panel = `<section class="zelto-tabpanel" id="${panelIdOf(tab)}" aria-label="${escapeHtml(tab.title)}">`
  if (tab.format === 'html') return `${panel}${tab.content}</section>`
  const by = tab.updated_by ? ` av <code>${tab.updated_by}</code>` : ''
  const stamp = tab.updated_at ? `<p class="stamp">Sist endret ${stampOf(tab.updated_at)}${by}</p>` : ''
  return `${panel}<main><div class="eyebrow">Zelto Artifacts · ${escapeHtml(tab.title)}</div>`
    + `<h1>${escapeHtml(document.title)}</h1>`
    + `${tab.format === 'svg' ? tab.content : renderMarkdown(tab.content)}${stamp}</main></section>`
}

/** `feed`: the styles of the change feed stand in the page already, and have what every tab bar needs. */
export function tabBarCss({ tabs = [] }: ArtifactDocument, { feed = false } = {}): string {
  if (tabs.length === 0) return ''
  return [
    feed ? '' : tabBaseCss + tabLabelCss(BODY_TAB),
    '.zelto-tabbar { flex-wrap: wrap; }\n',
    `#${BODY_TAB}:checked ~ .zelto-tabpanel { display: none; }`,
    ...tabs.map(tab => tabLabelCss(inputIdOf(tab)) + tabPanelCss(inputIdOf(tab), `#${panelIdOf(tab)}`)),
  ].join('')
}
