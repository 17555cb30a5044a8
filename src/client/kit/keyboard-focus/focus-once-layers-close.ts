/** Modal layers of Base UI keep the focus between two of these. */
const FOCUS_GUARD = '[data-base-ui-focus-guard]'
/** Longer than any layer takes to fade out. */
const CLOSE_WAIT_FRAMES = 60

/**
 * Moves the focus to something new once the menu or dialog that opened it is gone. Before that, the layer would take the focus back. Any
 * key press or click cancels this. Returns a function that cancels it, too.
 */
export function focusOnceLayersClose({ focus, holds }: { focus: () => void; holds: () => boolean }): () => void {
  const heard = new AbortController()
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const giveUp = () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    heard.abort()
  }
  const finish = () => {
    if (!holds()) focus()
    giveUp()
  }
  const wait = (framesLeft: number) => {
    frame = requestAnimationFrame(() => {
      // A closing layer returns the focus to its opener in a frame or a timer of its own, which runs before these.
      if (!document.querySelector(FOCUS_GUARD)) frame = requestAnimationFrame(() => void (timer = setTimeout(finish)))
      else if (framesLeft > 1) wait(framesLeft - 1)
      else giveUp()
    })
  }
  // Letters that are kept for what opens are on their way there, too.
  const hear = ({ defaultPrevented }: Event) => defaultPrevented || giveUp()
  for (const press of ['pointerdown', 'keydown']) addEventListener(press, hear, { capture: true, signal: heard.signal })
  wait(CLOSE_WAIT_FRAMES)
  return giveUp
}
