import type { AppWindow } from '@tesselwick/desktop/types/windows.ts'
import type { CommandOverride } from '../commands/send-command.ts'
import type { GuestEntry } from '../guest-entry.ts'

/**
 * The browser sends the frames by itself, to whoever asked. A minimised window draws none, so it is made to draw for as long as one of its
 * pages is filmed.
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

/** Only while the window is minimised: one that is made to draw does not notice who has the focus. */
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
      void window.whileDrawing(() => promise).catch(() => {}) // The window closed.
    }
  }
  const stopListening = window.on('moved', ({ state }) => follow(state))
  void window.state().then(follow, () => {}) // The window closed.
  return () => {
    hasEnded = true
    stopListening()
    follow('closed')
  }
}
