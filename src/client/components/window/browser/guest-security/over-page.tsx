import { autoUpdate } from '@floating-ui/react-dom'
import { useLayoutEffect, useRef, useState, type FormEvent, type MouseEvent, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import type { BrowserTargetId } from '../../../../../shared/browser/targets.ts'
import { useAppZoomStyle } from '../../../../hooks/use-app-zoom-style.ts'
import { isAnswerToPress } from '../../keyboard-home/person-writes.ts'
import { pooledGuest } from '../../../../lib/guest-pool/pool.ts'

type OverPageProps = {
  /** What stands in the card. */
  children: ReactNode
  label: string
  /** That of the page's own place. */
  layer: number
  onCancel: () => void
  onSubmit: () => void
  /** The person's own press may have brought it, and not the page. */
  isOwn?: boolean
  /** Where the page is drawn. */
  place: HTMLElement
  targetId: BrowserTargetId
}

const firstOf = (card: HTMLElement) => card.querySelector<HTMLElement>('[data-first]')

/**
 * A question of a page, over that page alone: everything else in the window can be used meanwhile. It takes the keyboard from the page,
 * and from nobody else unless the person has just asked for what it is about.
 */
export function OverPage({ children, isOwn = false, label, layer, onCancel, onSubmit, place, targetId }: OverPageProps) {
  const [bounds, setBounds] = useState<DOMRect>()
  const card = useRef<HTMLFormElement>(null)
  const zoom = useAppZoomStyle()
  useLayoutEffect(() => autoUpdate(place, place, () => setBounds(place.getBoundingClientRect())), [place])
  const isDrawn = Boolean(bounds?.width && bounds.height)
  // Once the card is taken out, nobody can tell that it had the keyboard.
  useLayoutEffect(() => {
    const form = card.current
    const page = pooledGuest(targetId)?.guest.element
    if (!isDrawn || !form) return undefined
    const { activeElement } = document
    const first = firstOf(form)
    const isPages = activeElement === page || activeElement === document.body
    if (isPages || (isOwn && isAnswerToPress())) first?.focus()
    const before = isPages || !(activeElement instanceof HTMLElement) ? page : activeElement
    if (first instanceof HTMLInputElement) first.select()
    return () => {
      if (form.contains(document.activeElement)) before?.focus({ preventScroll: true })
    }
  }, [isDrawn, isOwn, targetId])
  if (!bounds || !isDrawn) return null

  const submit = (event: FormEvent) => {
    event.preventDefault()
    onSubmit()
  }
  /** The page beside the card takes no press, and so not the keyboard either. */
  const holdKeyboard = (event: MouseEvent) => {
    if (event.target !== event.currentTarget) return
    event.preventDefault()
    if (card.current?.contains(document.activeElement) === false) firstOf(card.current)?.focus()
  }
  const { height, left, top, width } = bounds
  return createPortal(
    <div
      className="fixed grid items-start justify-items-center overflow-auto bg-black/15 p-4 text-sm text-foreground"
      onMouseDown={holdKeyboard}
      style={{ height, left, top, width, zIndex: layer + 1 }}
    >
      <form
        aria-label={label}
        className="grid w-full max-w-96 gap-4 rounded-2xl bg-popover p-5 text-popover-foreground shadow-lg"
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return
          event.stopPropagation()
          onCancel()
        }}
        onSubmit={submit}
        ref={card}
        role="dialog"
        style={zoom}
      >
        {children}
      </form>
    </div>,
    document.body,
  )
}
