const WIDTH = 240
const MOST_HEIGHT = 320

/** The room that a picture or film takes in the thread. It is known before anything has loaded, so nothing jumps. */
export function mediaBox(
  { width, height }: { width?: number | null; height?: number | null },
  ratioWhenUnknown = 4 / 3,
): { width: number; height: number } {
  const ratio = width && height ? width / height : ratioWhenUnknown
  const full = Math.round(WIDTH / ratio)
  return full > MOST_HEIGHT
    ? { width: Math.round(MOST_HEIGHT * ratio), height: MOST_HEIGHT }
    : { width: WIDTH, height: full }
}
