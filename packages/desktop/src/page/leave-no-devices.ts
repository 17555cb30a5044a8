/**
 * Returns a function that takes everything for devices from a window's first, empty document. A page can reach into a window that it opens
 * before any script of the app has run there, and would take the browser's own functions from it. The window's next document has them
 * again. The page may have changed every global by then, so the function uses none. It is sent to pages as text, so it may use nothing from
 * outside itself.
 */
export function leaveNoDevices(): (opened: Window | null) => void {
  const { apply, deleteProperty } = Reflect
  // oxlint-disable-next-line typescript/unbound-method -- It is called for its own object.
  const { startsWith } = String.prototype
  const remove = (from: object | undefined, names: string[]) => {
    for (let at = 0; from && at < names.length; at++) deleteProperty(from, names[at])
  }
  return (opened) => {
    try {
      if (!opened || opened.top !== opened || !apply(startsWith, opened.location.href, ['about:blank'])) return
      const { MediaDevices, MediaStream, MediaStreamTrack, Navigator } = opened as unknown as typeof globalThis
      remove(MediaDevices?.prototype, ['getUserMedia'])
      remove(Navigator.prototype, ['getUserMedia', 'webkitGetUserMedia'])
      remove(MediaStream?.prototype, ['clone'])
      remove(MediaStreamTrack?.prototype, ['clone', 'enabled', 'stop'])
    } catch {
      // The window already shows another site.
    }
  }
}
