import type { EditorView } from '@milkdown/kit/prose/view'
import { autoUpdate, flip, offset, shift, size, useFloating, type VirtualElement } from '@floating-ui/react-dom'
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useAppZoomStyle } from '../../hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../../hooks/use-portal-container.ts'
import { floatingPanel } from '../ui/primitive.tsx'

/** A place in the words, measured anew each time, so that what hangs there follows while the box scrolls or grows. */
export const placeAt = (view: EditorView, position: number): VirtualElement => ({
  contextElement: view.dom,
  getBoundingClientRect() {
    if (view.isDestroyed || position > view.state.doc.content.size) return new DOMRect()
    const { bottom, left, top } = view.coordsAtPos(position, 1)
    return new DOMRect(left, top, 0, bottom - top)
  },
})

type CaretPanelProps = {
  /** The same object for as long as it hangs at the same place. */
  anchor: VirtualElement
  children: ReactNode
  className?: string
  /** What it must not be wider than. */
  bounds?: HTMLElement | null
  side: 'top' | 'bottom'
}

/** Something that floats at a place in the words while the editor keeps the keyboard. */
export function CaretPanel({ anchor, bounds, children, className, side }: CaretPanelProps) {
  const { floatingStyles, isPositioned, refs } = useFloating({
    strategy: 'fixed',
    placement: `${side}-start`,
    elements: { reference: anchor },
    whileElementsMounted: autoUpdate,
    middleware: [
      offset(6),
      flip({ padding: 8 }),
      shift({ padding: 8 }),
      size({
        padding: 8,
        apply({ availableHeight, availableWidth, elements }) {
          const width = Math.min(availableWidth, bounds?.getBoundingClientRect().width ?? Infinity)
          elements.floating.style.setProperty('--room-height', `${Math.min(availableHeight, 360)}px`)
          elements.floating.style.setProperty('--room-width', `${width}px`)
        },
      }),
    ],
  })
  const style = useAppZoomStyle({
    maxHeight: 'calc(var(--room-height) / var(--content-zoom, 1))',
    maxWidth: 'calc(var(--room-width) / var(--content-zoom, 1))',
  })
  return createPortal(
    <div className="z-60" ref={refs.setFloating} style={{ ...floatingStyles, visibility: isPositioned ? undefined : 'hidden' }}>
      <div className={floatingPanel(className)} onMouseDown={(event) => event.preventDefault()} style={style}>
        {children}
      </div>
    </div>,
    usePortalContainer(),
  )
}
