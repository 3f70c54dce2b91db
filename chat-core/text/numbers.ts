/** Numbers as people here write them: blanks between thousands, a comma before the decimals. */
export function formatNumber(value: number, { least = 0, most = least }: { least?: number; most?: number } = {}): string {
  const key = `${least} ${most}`
  // Made once, since making a formatter costs far more than using it.
  const formatter = formatters.get(key)
    ?? new Intl.NumberFormat('nb-NO', { minimumFractionDigits: least, maximumFractionDigits: most })
  formatters.set(key, formatter)
  return formatter.format(value)
}

/** `1:05` */
export function formatDuration(seconds: number): string {
  const whole = Math.round(seconds)
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}

const formatters = new Map<string, Intl.NumberFormat>()
