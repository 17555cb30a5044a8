import { useEffect, useEffectEvent, type RefObject } from 'react'
import type { SelectionOffer } from './comment-selection-context.ts'

/** If a viewer clears its selection this soon after the drag that made it, the selection is restored. */
const RESTORE_WINDOW_MS = 400
const LEAST_DRAG = 3

type PageSelection = {
  content: RefObject<HTMLElement | null>
  locate: (range: Range) => string | undefined
  present: (offer?: SelectionOffer) => void
}

/** Offers to ask about the page text that the person has selected in a viewer, once the drag has ended. */
export function usePageSelection({ content, locate, present }: PageSelection): void {
  const offerOf = useEffectEvent((range: Range, words: string) => {
    const location = locate(range)
    present(location === undefined ? undefined : { location, quote: Promise.resolve(words), reference: range })
  })
  const withdraw = useEffectEvent(() => present(undefined))
  useEffect(() => {
    let isPressed = false
    let isOffered = false
    let dragged: { at: number; range: Range } | undefined
    /** What was selected when the pointer was pressed. A click there takes it away. */
    let pressed: { words: string | undefined; x: number; y: number } | undefined

    const selected = () => {
      const selection = getSelection()
      if (!selection?.rangeCount || selection.isCollapsed || !selection.toString().trim()) return undefined
      const range = selection.getRangeAt(0)
      return content.current?.contains(range.commonAncestorContainer)
        ? { range: range.cloneRange(), words: selection.toString() }
        : undefined
    }
    const look = () => {
      const found = selected()
      if (found) offerOf(found.range, found.words)
      else if (isOffered) withdraw()
      isOffered = found !== undefined
      return found
    }
    const onPress = ({ clientX: x, clientY: y }: PointerEvent) => {
      isPressed = true
      pressed = { words: selected()?.words, x, y }
      dragged = undefined
    }
    const onRelease = ({ clientX, clientY }: PointerEvent) => {
      isPressed = false
      const found = look()
      const isClick = pressed && found?.words === pressed.words && Math.hypot(clientX - pressed.x, clientY - pressed.y) < LEAST_DRAG
      if (found && !isClick) dragged = { at: performance.now(), range: found.range }
    }
    const onChange = () => {
      if (isPressed) return
      const isDropped = dragged && !selected() && performance.now() - dragged.at < RESTORE_WINDOW_MS && isThere(dragged.range)
      if (dragged && isDropped && !isTyping()) {
        const { range } = dragged
        dragged = undefined
        getSelection()?.removeAllRanges()
        getSelection()?.addRange(range)
      } else look()
    }
    document.addEventListener('pointerdown', onPress, { capture: true })
    document.addEventListener('pointerup', onRelease)
    document.addEventListener('pointercancel', onRelease)
    document.addEventListener('selectionchange', onChange)
    return () => {
      document.removeEventListener('pointerdown', onPress, { capture: true })
      document.removeEventListener('pointerup', onRelease)
      document.removeEventListener('pointercancel', onRelease)
      document.removeEventListener('selectionchange', onChange)
    }
  }, [content])
}

const isThere = ({ endContainer, startContainer }: Range) => startContainer.isConnected && endContainer.isConnected
/** A text field with the focus has a selection of its own. */
const isTyping = () => document.activeElement?.matches('input, textarea, [contenteditable=true]') ?? false
