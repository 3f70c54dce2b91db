/** Numbers as people here write them: blanks between thousands, a comma before the decimals. */
export function formatNumber(value: number, { least = 0, most = least }: { least?: number; most?: number } = {}): string {
  const key = `${least} ${most}`
  // Made once, since making a formatter costs far more than using it.
  const formatter = formatters.get(key)
    ?? new Intl.NumberFormat('nb-NO', { minimumFractionDigits: least, maximumFractionDigits: most })
  formatters.set(key, formatter)
  return formatter.format(value)
}

const formatters = new Map<string, Intl.NumberFormat>()
