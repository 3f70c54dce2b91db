import type { useFilePress } from './useFilePress.ts'

/** Covers a document in a list, and takes what the pointer does to it. */
export function FilePress({ name, selected, isTabStop, press, className }: {
  name: string
  selected: boolean
  isTabStop: boolean
  press: ReturnType<typeof useFilePress>
  className?: string
}) {
  return (
    <button
      type="button"
      className={className}
      aria-label={selected ? `Valgt, ${name}` : name}
      aria-pressed={selected}
      tabIndex={isTabStop ? 0 : -1}
      data-row
      {...press.button}
    />
  )
}
