/** Sums as a bank writes them. Plain blanks stand between thousands, so that a copied sum can be pasted anywhere. */

/** A sum that came as a number or as a text; null when it is neither. */
export function readAmount(value: unknown): number | null {
  const amount = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof amount === 'number' && Number.isFinite(amount) ? amount : null
}

export function formatAmount(value: unknown): string {
  const amount = readAmount(value)
  if (amount === null) return '—'
  const [whole, decimals] = Math.abs(amount).toFixed(2).split('.') as [string, string]
  const isNegative = amount < 0 && Number(`${whole}.${decimals}`) > 0
  return `${isNegative ? '−' : ''}${whole.replace(/\B(?=(?:\d{3})+$)/g, ' ')},${decimals}`
}

export function formatMoney(value: unknown, currency: string | null | undefined): string {
  const amount = formatAmount(value)
  const unit = currency?.trim().toUpperCase()
  return amount === '—' || !unit ? amount : `${amount} ${unit}`
}
