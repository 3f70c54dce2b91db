import type { PageCatalogEntry, PageEffect, PageRules, PageRulesChange } from '../api/admin.ts'

export type PageAccessVerdict = {
  href: string
  allowed: boolean
  /** Who has decided. */
  source: 'user' | 'group' | 'default'
  effect?: PageEffect
}

/** The person's own rule comes before those of their groups, and these before the default. */
export function resolvePageAccess(rules: PageRules | null, href: string): PageAccessVerdict {
  if (!rules) return { href, allowed: true, source: 'default' }
  const ruleIn = (from: PageRules['rules']) => (Object.hasOwn(from, href) ? from[href] : undefined)
  const own = ruleIn(rules.rules)
  if (own) return { href, allowed: own === 'allow', source: 'user', effect: own }
  const group = rules.inheritedRules.map(ruleIn).find(Boolean)
  if (group) return { href, allowed: group === 'allow', source: 'group', effect: group }
  const allowed = rules.blocked ? !rules.blocked.includes(href) : !rules.effectiveRestricted
  return { href, allowed, source: 'default' }
}

/** The rules as they are once the server has stored a change. */
export function withPageRules(before: PageRules, { clear = [], restricted, set }: PageRulesChange): PageRules {
  const kept = Object.entries(before.rules).filter(([href]) => !clear.includes(href))
  const rules = { ...Object.fromEntries(kept), ...set }
  return restricted === undefined
    ? { ...before, rules }
    : { ...before, rules, restricted, effectiveRestricted: restricted }
}

export type AccessPill = { label: string; tone: 'accent' | 'ok' | 'bad' }

export function pageAccessPill({ allowed, source }: PageAccessVerdict): AccessPill {
  if (allowed) {
    if (source === 'user') return { label: 'tillatt', tone: 'accent' }
    return { label: source === 'group' ? 'tillatt av gruppe' : 'åpen', tone: 'ok' }
  }
  const label = { user: 'blokkert', group: 'blokkert av gruppe', default: 'stengt' }[source]
  return { label, tone: 'bad' }
}

/** "meny.salg" is the section "Salg". */
export function pageSectionLabel({ section, sectionLabelKey }: PageCatalogEntry): string {
  const name = (sectionLabelKey || section || '').split('.').at(-1)!
  return name ? name[0]!.toUpperCase() + name.slice(1) : 'Uten seksjon'
}
