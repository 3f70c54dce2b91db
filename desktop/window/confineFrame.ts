/**
 * Runs in every frame within a page of ours, before the frame's own scripts: what it shows, strangers wrote. Takes away
 * what neither its policy nor its sandbox can keep it from. It travels as text, so it uses nothing outside itself.
 */
export function confineFrame(): void {
  if (window.top === window) return
  const globals = window as unknown as Record<string, unknown>
  // A connection for calls asks no policy, and its first greeting can carry any text out.
  delete globals.RTCPeerConnection
  delete globals.webkitRTCPeerConnection
  if (window.MediaDevices) delete (MediaDevices.prototype as Partial<MediaDevices>).getDisplayMedia

  // A dialog stops the whole app, so the person must just have pressed something here. The page may change what it
  // finds, so the answer comes from what was there before it.
  const { apply } = Reflect
  const { userActivation } = navigator
  const isActive = Object.getOwnPropertyDescriptor(UserActivation.prototype, 'isActive')!.get!
  function onlyAfterPress(holder: object, name: string, refusal?: unknown) {
    const functions = holder as Record<string, (...args: unknown[]) => unknown>
    const act = functions[name]!
    functions[name] = function (this: unknown, ...args) {
      return apply(isActive, userActivation, []) ? apply(act, this, args) : refusal
    }
  }
  onlyAfterPress(window, 'alert')
  onlyAfterPress(window, 'confirm', false)
  onlyAfterPress(window, 'prompt', null)
  onlyAfterPress(window, 'print')
  // It prints as well.
  onlyAfterPress(Document.prototype, 'execCommand', false)
}
