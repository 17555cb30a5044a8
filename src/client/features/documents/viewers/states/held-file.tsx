import { useLayoutEffect, useRef, type ReactNode } from 'react'
import { FILE_SCROLLER_ATTRIBUTE } from '../../../../common/files/open/scroll-open-file.ts'
import { holdLine } from '../../../../common/tabs/places/held-line.ts'
import { LeftPlaceContext, useLeftPlace } from '../../../../common/tabs/places/left-place.ts'
import { leaveView, scrollPlaceOf, showLeftView } from './left-views.ts'
import { HOLD_LIMIT_MS, WAITING } from './use-held-view.ts'

/** Matches elements of a view that isn't ready yet. The last one belongs to the drawing canvas. */
const NOT_READY = `[data-file-loading], [${WAITING}], .excalidraw .LoadingMessage`
/** Matches what a file may show besides text. */
const SHOWS = 'audio, canvas, img, pre, video, .cm-editor, [contenteditable]'

type HeldFileProps = {
  children: ReactNode
  isOff?: boolean
  /** Identifies what is shown, so that the tab returns to the same place in it. */
  thing: string
}

/**
 * A scroll container for a file's view. The previous view stays visible until this one shows something, so that no blank frame appears
 * between two files.
 */
export function HeldFile({ children, isOff = false, thing }: HeldFileProps) {
  const rootRef = useRef<HTMLDivElement>(null)
  const holdRef = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => (isOff || !rootRef.current ? undefined : holdLine(rootRef.current)), [isOff])
  const place = useLeftPlace({ root: rootRef, thing: isOff ? undefined : thing })
  useLayoutEffect(() => {
    const root = rootRef.current
    const layer = holdRef.current
    if (isOff || !root || !layer) return undefined
    let held = isShowing(root) ? undefined : showLeftView(root, layer)
    const until = performance.now() + HOLD_LIMIT_MS
    let frame = 0
    const look = () => {
      // On a busy computer the loading sign may appear only after the limit, so wait while it is there.
      const isQuiet = root.querySelector('[data-file-loading=quiet]') !== null
      if (!isShowing(root) && (isQuiet || performance.now() < until)) return void (frame = requestAnimationFrame(look))
      held = undefined
      layer.replaceChildren()
    }
    if (held) look()
    return () => {
      cancelAnimationFrame(frame)
      leaveView(held ?? root, scrollPlaceOf(root))
    }
  }, [isOff])
  return (
    <>
      <div className="absolute inset-0 overflow-auto" ref={rootRef} {...{ [FILE_SCROLLER_ATTRIBUTE]: '' }}>
        <LeftPlaceContext value={place}>{children}</LeftPlaceContext>
      </div>
      <div aria-hidden className="pointer-events-none absolute inset-0 z-10 bg-background empty:hidden" inert ref={holdRef} />
    </>
  )
}

/** Whether a file's view shows something of the file. */
export function isShowing(root: Element): boolean {
  if (root.querySelector(NOT_READY)) return false
  if (root.textContent.trim()) return true
  return Array.from(root.querySelectorAll(SHOWS)).some((element) => !(element instanceof HTMLImageElement) || element.complete)
}
