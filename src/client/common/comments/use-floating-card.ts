import { autoUpdate, computePosition, flip, hide, offset, shift, type Placement } from '@floating-ui/react-dom'
import { useEffectEvent, useLayoutEffect, useState, type RefCallback } from 'react'
import type { CommentReference } from './comment-reference.ts'

const GAP_PX = 8

type Placing = {
  element: HTMLElement
  /** It leaves the view together with its reference. */
  isTied?: boolean
  onPlaced?: () => void
  placement: Placement
  reference: CommentReference
}

/** Keeps an element beside its reference, and hides it until it is first placed. Returns a function that stops this. */
export function placeBeside({ element, isTied = false, onPlaced, placement, reference }: Placing): () => void {
  const beside = {
    getBoundingClientRect: () => reference.getBoundingClientRect(),
    // What the reference scrolls in.
    contextElement:
      reference instanceof Range
        ? elementOf(reference.startContainer)
        : reference instanceof Element
          ? reference
          : reference.contextElement,
  }
  const padding = { altBoundary: isTied, padding: GAP_PX }
  let isPlaced = false
  let isOver = false
  Object.assign(element.style, { left: '0', position: 'fixed', top: '0', visibility: 'hidden' })
  const place = async () => {
    const { middlewareData, x, y } = await computePosition(beside, element, {
      middleware: [offset(GAP_PX), flip(padding), shift({ crossAxis: true, ...padding }), hide()],
      placement,
      strategy: 'fixed',
    })
    if (isOver) return
    Object.assign(element.style, { left: `${Math.round(x)}px`, top: `${Math.round(y)}px` })
    element.style.visibility = isTied && middlewareData.hide?.referenceHidden ? 'hidden' : ''
    if (isPlaced) return
    isPlaced = true
    onPlaced?.()
  }
  // A text range sends no event when it moves, so check its position in every frame.
  const stop = autoUpdate(beside, element, () => void place(), { animationFrame: reference instanceof Range })
  return () => {
    isOver = true
    stop()
  }
}

const elementOf = (node: Node) => (node instanceof Element ? node : (node.parentElement ?? undefined))

type OnDismiss = (by: 'escape' | 'press') => void

/** Returns the ref for a card below its reference. The card is dismissed by a click outside it, or by Escape inside it. */
export function useFloatingCard(reference: CommentReference, onDismiss: OnDismiss, onPlaced?: () => void): RefCallback<HTMLElement> {
  const [card, setCard] = useState<HTMLElement | null>(null)
  const dismiss = useEffectEvent(onDismiss)
  const placed = useEffectEvent(() => onPlaced?.())
  useLayoutEffect(() => {
    if (!card) return undefined
    const isOwn = (target: Node) => card.contains(target) || (reference instanceof Element && reference.contains(target))
    const onPress = ({ target }: PointerEvent) => {
      if (target instanceof Node && !isOwn(target)) dismiss('press')
    }
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing) return
      event.preventDefault()
      event.stopPropagation()
      dismiss('escape')
    }
    document.addEventListener('pointerdown', onPress, { capture: true })
    card.addEventListener('keydown', onKey)
    const letGo = placeBeside({ element: card, onPlaced: () => placed(), placement: 'bottom-start', reference })
    return () => {
      document.removeEventListener('pointerdown', onPress, { capture: true })
      card.removeEventListener('keydown', onKey)
      letGo()
    }
  }, [card, reference])
  return setCard
}
