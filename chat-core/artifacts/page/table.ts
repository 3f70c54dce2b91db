import { tableCells, tableCsv } from '../document/table.ts'
import type { ArtifactDocument, TableColumn } from '../document/types.ts'
import { escapeHtml, joinLines } from './markup.ts'

export function tableHtml(document: ArtifactDocument): string {
  const { columns = [], rows = [] } = document
  const styles = columns.map(({ align }: TableColumn) => (align ? ` style="text-align:${align}"` : ''))
  const head = columns.map(({ label, numeric }, index) =>
    `<th scope="col" data-sort="${numeric ? 'number' : 'text'}"${styles[index]}>${escapeHtml(label)}</th>`)
  const body = tableCells(document).map(cells =>
    `<tr>${cells.map((cell, index) => `<td${styles[index]}>${escapeHtml(cell)}</td>`).join('')}</tr>`)
  return joinLines([
    `<div class="scroll"><table><thead><tr>${head.join('')}</tr></thead><tbody>${joinLines(body)}</tbody></table></div>`,
    `<p class="stamp">${rows.length} rader · ${columns.length} kolonner · klikk en kolonne for å sortere</p>`,
    `<details><summary>CSV</summary><pre><code>${escapeHtml(tableCsv(document))}</code></pre></details>`,
  ])
}

/** Runs in the page, beside scripts of its tabs: in a block, so that no name of one gets in the way of the other. */
export const tableSortScript = `{
  const numberOf = text => parseFloat(text.replace(/[^\\d.,-]/g, '').replace(',', '.')) || 0
  const compare = { number: (a, b) => numberOf(a) - numberOf(b), text: new Intl.Collator('nb').compare }
  const sortBy = header => {
    const headers = [...header.parentNode.cells]
    const column = headers.indexOf(header)
    const direction = header.getAttribute('aria-sort') === 'ascending' ? -1 : 1
    for (const other of headers) other.removeAttribute('aria-sort')
    header.setAttribute('aria-sort', direction > 0 ? 'ascending' : 'descending')
    const body = header.closest('table').tBodies[0]
    const rows = [...body.rows].map(row => ({ row, text: (row.cells[column]?.textContent ?? '').trim() }))
    rows.sort((a, b) => direction * compare[header.dataset.sort](a.text, b.text))
    body.append(...rows.map(({ row }) => row))
  }
  for (const header of document.querySelectorAll('th[data-sort]')) {
    header.tabIndex = 0
    header.addEventListener('click', () => sortBy(header))
    header.addEventListener('keydown', event => {
      if (event.key !== 'Enter' && event.key !== ' ') return
      event.preventDefault()
      sortBy(header)
    })
  }
}`
