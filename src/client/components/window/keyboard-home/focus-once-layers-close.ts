/** Modal layers of the kit keep the keyboard between two of these. */
const FOCUS_GUARD = '[data-base-ui-focus-guard]'
/** Longer than any layer takes to fade. */
const CLOSE_WAIT_FRAMES = 60

/**
 * Gives the keyboard to something new once the menu or dialog is gone that opened it: until then the layer would pull it back. Ends
 * when the person presses anything. Answers how to give up.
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
      // A closing layer returns the keyboard to its opener in a frame or a timer of its own, which is ahead of these.
      if (!document.querySelector(FOCUS_GUARD)) frame = requestAnimationFrame(() => void (timer = setTimeout(finish)))
      else if (framesLeft > 1) wait(framesLeft - 1)
      else giveUp()
    })
  }
  for (const press of ['pointerdown', 'keydown']) addEventListener(press, giveUp, { capture: true, signal: heard.signal })
  wait(CLOSE_WAIT_FRAMES)
  return giveUp
}
