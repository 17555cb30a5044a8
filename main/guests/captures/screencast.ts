import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { CommandOverride } from '../commands/send-command.ts'
import type { GuestEntry } from '../guest-entry.ts'

/**
 * The browser sends the frames directly to whoever requested them. A minimized window doesn't draw any, so it is forced to draw while one
 * of its pages is being recorded.
 */
export const startScreencast: CommandOverride = async ({ entry, forward }) => {
  stopScreencast(entry)
  if (entry.guestContents) entry.stopScreencast = keepDrawing(entry.guestContents.window)
  return forward()
}
export const endScreencast: CommandOverride = async ({ entry, forward }) => {
  stopScreencast(entry)
  return forward()
}

export function stopScreencast(entry: GuestEntry): void {
  entry.stopScreencast?.()
  delete entry.stopScreencast
}

/** Only while the window is minimized: a window that is forced to draw doesn't notice changes of focus. */
function keepDrawing(window: AppWindow): () => void {
  let rest: (() => void) | undefined
  let hasEnded = false
  function follow(state: string) {
    if (state !== 'minimized' || hasEnded) {
      rest?.()
      rest = undefined
    } else if (!rest) {
      const { promise, resolve } = Promise.withResolvers<void>()
      rest = resolve
      void window.whileDrawing(() => promise).catch(() => {}) // The window has closed.
    }
  }
  const stopListening = window.on('moved', ({ state }) => follow(state))
  void window.state().then(follow, () => {}) // The window has closed.
  return () => {
    hasEnded = true
    stopListening()
    follow('closed')
  }
}
