import { useMemo } from 'react'
import { palette, useTheme } from '../theme/index.ts'
import { qrMatrix } from './qrMatrix.ts'
import styles from './SafetyNumberDialog.module.css'

/** Readers need this much room around the code. */
const QUIET_MODULES = 4

/** A text for a phone to scan, in whole pixels, so at most `size` wide unless it would be too fine to read. */
export default function QrCode({ value, size = 200 }: { value: string; size?: number }) {
  const isDark = useTheme().scheme === 'dark'
  const rows = useMemo(() => qrMatrix(value), [value])
  // In the dark the code is drawn inverted: a bright field would blind, and readers take both.
  const drawn = useMemo(
    () => rows.flatMap((row, y) => row.map((dark, x) => (dark ? `M${x} ${y}h1v1h-1z` : ''))).join(''),
    [rows],
  )
  const modules = rows.length + 2 * QUIET_MODULES
  const side = modules * Math.max(2, Math.floor(size / modules))
  return (
    <svg
      className={styles.code}
      role="img"
      aria-label="QR-kode med sikkerhetsnummeret"
      width={side}
      height={side}
      viewBox={`${-QUIET_MODULES} ${-QUIET_MODULES} ${modules} ${modules}`}
      shapeRendering="crispEdges"
      style={{ background: isDark ? palette.ink : '#ffffff' }}
    >
      <path d={drawn} fill={isDark ? palette.paper : palette.ink} />
    </svg>
  )
}
