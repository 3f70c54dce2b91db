/** The window's zoom as people know it. The desktop counts in levels, each 1.2 times the one before; 0 is 100 %. */
const zoomSteps = [67, 75, 80, 90, 100, 110, 125, 150, 175, 200]

const percentOf = (level: number) => 100 * 1.2 ** (Number.isFinite(level) ? level : 0)
const zoomLevelOf = (percent: number) => Math.round((100 * Math.log(percent / 100)) / Math.log(1.2)) / 100

export const zoomPercent = (level: number) => Math.round(percentOf(level))

/** Null at the last step. */
export function nextZoomLevel(level: number, direction: 1 | -1): number | null {
  const percent = percentOf(level)
  // Levels are kept with two decimals, so a step comes back as a little more or less than itself.
  const step = direction > 0
    ? zoomSteps.find(one => one > percent + 0.25)
    : zoomSteps.findLast(one => one < percent - 0.25)
  return step === undefined ? null : zoomLevelOf(step)
}
