/*
 * Turns keys pressed anywhere in the window into playback actions, for as long as the page's tab
 * is the active one.
 */
import { useEffect, useEffectEvent } from 'react'
import { useIsActiveTab } from '../../../hooks/active-tab.ts'
import { isTypingTarget } from '../../../lib/is-typing-target.ts'

type PlaybackActions = { step: (by: -1 | 1) => void; togglePlaying: () => void }

/** The arrows step, and Space plays or pauses. A page in a tab behind another one leaves them alone. */
export function usePlaybackKeys({ step, togglePlaying }: PlaybackActions): void {
  const isUp = useIsActiveTab()
  // Sees the newest `step` and `togglePlaying`, so the listener stays in place when a drawing
  // brings new ones.
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, shiftKey, target } = event
    if (defaultPrevented || altKey || ctrlKey || metaKey || shiftKey || isTypingTarget(target)) return
    if (key === 'ArrowLeft') step(-1)
    else if (key === 'ArrowRight') step(1)
    else if (key === ' ') togglePlaying()
    else return
    // Reached only by the three keys handled above, so that Space doesn't scroll the page as well.
    event.preventDefault()
  })
  useEffect(() => {
    if (!isUp) return undefined
    const onKeyDown = (event: KeyboardEvent) => press(event)
    addEventListener('keydown', onKeyDown)
    return () => removeEventListener('keydown', onKeyDown)
  }, [isUp])
}
