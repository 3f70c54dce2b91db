/*
 * Makes the first document of a new page from a short draft. The drafts leave out what normalising
 * fills in, such as the status of a step, and so follow the same rules as any other document.
 */
import { normalizeArtifact } from './normalize.ts'
import type { ArtifactDocument } from './types.ts'

/** What a new page starts as. Any other kind is a document in markdown. */
export function artifactTemplate(kind: string, title = ''): ArtifactDocument {
  // A plain lookup would also find inherited names: «constructor» would give a function instead of
  // the markdown draft.
  const template = Object.hasOwn(templates, kind) ? templates[kind as keyof typeof templates] : templates.markdown
  return normalizeArtifact({ ...template, title: title.trim() ? title : template.title })
}

/**
 * The keys are not the kinds of the documents: `html` makes a `design`, and `table` makes `data`.
 */
const templates = {
  plan: {
    title: 'Ny oppgaveplan',
    kind: 'plan',
    format: 'plan',
    tasks: [
      { id: 'research', title: 'Avklare behov og rammer' },
      { id: 'build', title: 'Bygge og vise resultatet' },
      { id: 'verify', title: 'Teste og verifisere' },
    ],
  },
  html: {
    title: 'Nytt design',
    kind: 'design',
    format: 'html',
    content: '<main><div class="eyebrow">Designforslag</div><h1>En idé tar form.</h1>'
      + '<p>Beskriv løsningen og bygg videre sammen med AI i Zelto.</p></main>',
  },
  table: {
    title: 'Ny tabell',
    kind: 'data',
    format: 'table',
    columns: [{ key: 'navn', label: 'Navn' }, { key: 'verdi', label: 'Verdi', numeric: true }],
    rows: [{ navn: 'Første rad', verdi: 1 }],
  },
  markdown: {
    title: 'Nytt dokument',
    kind: 'document',
    format: 'markdown',
    content: '# Bakgrunn\nBeskriv målet her.\n\n# Forslag\n- Første punkt\n- Neste punkt',
  },
}
