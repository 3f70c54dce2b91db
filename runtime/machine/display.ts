/**
 * Makes sure that windows have a screen: an existing display, else a virtual one of this process, whose name is then
 * in `process.env.DISPLAY` for everything that is started afterwards. It ends with this process.
 */
export function ensureDisplay(): Promise<void> {
  return Promise.reject(new Error('Not built yet: display'))
}
