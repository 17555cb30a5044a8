import { useEffect, useEffectEvent, type RefObject } from 'react'
import { scrollOpenFileOnSpace } from '../../../common/files/open/scroll-open-file.ts'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { isTypingTarget } from '../../../kit/tools/is-typing-target.ts'
import { togglePlayerIn } from '../../../kit/tools/media-players.ts'
import { giveKeyToRows } from './keys-of-picture.ts'

type ScreenKeys = {
  screen: HTMLElement | null
  file: RefObject<HTMLElement | null>
  folder: RefObject<HTMLElement | null>
  /** Whether the open file is all that is selected in the folder. */
  isPicked: () => boolean
  /** Closes what Escape closes here. Returns whether there was anything to close. */
  leave: () => boolean
}

/** Elements that handle the Space key themselves. */
const PRESSED_BY_SPACE = 'button, summary, [role="button"], [role="tab"], [role="separator"], [data-preset]'

/** Handles the keys of a Files tab that no element in it has used. */
export function useScreenKeys({ file, folder, isPicked, leave, screen }: ScreenKeys): void {
  const isUp = useIsActiveTab()
  const takeSpace = (event: KeyboardEvent, mayPlay: boolean): boolean => {
    const isPressed = event.target instanceof Element && event.target.closest(PRESSED_BY_SPACE)
    if (mayPlay && !isPressed && screen && togglePlayerIn(screen)) return true
    return scrollOpenFileOnSpace({ event, file: file.current, folder: folder.current })
  }
  const press = useEffectEvent((event: KeyboardEvent) => {
    const { altKey, ctrlKey, defaultPrevented, key, metaKey, repeat, shiftKey, target } = event
    const isInScreen = target instanceof Node && screen?.contains(target) === true
    if (defaultPrevented || isTypingTarget(target)) return
    if (giveKeyToRows(event, { file: file.current, folder: folder.current, isPicked })) return event.preventDefault()
    if (altKey || ctrlKey || metaKey) return
    const isTaken =
      (key === 'Escape' && isInScreen && !shiftKey && leave()) ||
      // A film also plays on after a click beside its screen.
      (key === ' ' && (isInScreen || target === document.body) && takeSpace(event, !shiftKey && !repeat))
    if (isTaken) event.preventDefault()
  })
  useEffect(() => {
    if (!isUp) return undefined
    const left = new AbortController()
    addEventListener('keydown', (event) => press(event), { signal: left.signal })
    return () => left.abort()
  }, [isUp])
}
