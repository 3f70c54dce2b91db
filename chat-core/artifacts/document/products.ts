/** Where a page belongs: a product of the company, or a module of its menu. */
import { moduleLabels, productAliases, productRegistry } from '../../../common/products.ts'
import { textOf } from '../../values.ts'
import { checkText, fail } from './fields.ts'

/** Answers the key of the product or module that somebody named in one of its ways. */
export function normalizeProduct(value: unknown): string {
  const name = checkText(value, 'product', 120, true).trim()
  const key = keyForm(name)
  const product = find(productAliases, key) ?? key
  if (find(productRegistry, product)) return product
  const named =
    Object.entries(productRegistry).find(([, label]) => labelForm(label) === key)
    ?? Object.entries(moduleLabels).find(([module, label]) => labelForm(module) === key || labelForm(label) === key)
  return named?.[0] ?? fail(
    `product: «${name}» finnes ikke i produktregisteret. Gyldige navn: ${Object.keys(productRegistry).join(', ')}, `
    + 'eller en menyseksjon fra artifacts_modules.',
  )
}

export const productLabel = (key: string): string => find(productRegistry, key) ?? find(moduleLabels, key) ?? key

/** The product that a page's first folder is named after, or null. */
export function productOfPath(folders: readonly string[]): string | null {
  const folder = folders.find(name => name.trim())
  if (folder === undefined) return null
  try {
    return normalizeProduct(folder)
  } catch {
    // Any other name is no product.
    return null
  }
}

/** The modules that the company's menu shows. */
export function menuModules(menu: unknown): { key: string; name: string }[] {
  const { nav, sections } = (menu ?? {}) as { nav?: unknown; sections?: unknown }
  if (!Array.isArray(nav) || !Array.isArray(sections)) fail('Zelto svarte uten en moduloversikt. Prøv å oppdatere.')
  const visible = new Set(nav.filter(entry => entry?.hidden !== true).map(entry => entry?.section))
  const modules = new Map<string, string>()
  for (const section of sections) {
    const key: unknown = section?.key
    if (typeof key !== 'string' || !visible.has(key) || modules.has(key)) continue
    const translation = textOf(section.labelKey)
    modules.set(
      key,
      textOf(section.label) || find(moduleLabels, key) || (translation.startsWith('nav.') ? '' : translation) || key,
    )
  }
  return [...modules].map(([key, name]) => ({ key, name }))
}

const find = (table: Readonly<Record<string, string>>, key: string) => (Object.hasOwn(table, key) ? table[key] : undefined)

const LETTERS: Readonly<Record<string, string>> = { ø: 'o', æ: 'ae', å: 'a', ä: 'a', ö: 'o', ü: 'u' }

/** Capitals stay capitals, or "LØNN" would look like two words. */
const foldLetters = (text: string) =>
  text.replace(/[øæåäöü]/g, letter => LETTERS[letter]!).replace(/[ØÆÅÄÖÜ]/g, letter => LETTERS[letter.toLowerCase()]!.toUpperCase())

/** "customerService" and "Customer service" become "customer_service". */
const labelForm = (label: string) =>
  foldLetters(label).replace(/([a-z\d])(?=[A-Z])/g, '$1_').toLowerCase().replace(/[^a-z\d]+/g, '_')

const keyForm = (name: string) =>
  labelForm(foldLetters(name).normalize('NFKD').replace(/\p{Diacritic}/gu, '')).replace(/^_|_$/g, '')
