import type { EditorView } from '@milkdown/kit/prose/view'
import { autoUpdate, flip, offset, shift, size, useFloating, type VirtualElement } from '@floating-ui/react-dom'
import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useAppZoomStyle } from '../hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../hooks/use-portal-container.ts'
import { floatingPanel } from './primitive.tsx'

/** An anchor at a position in the text. It is measured each time, so that a panel follows while the box scrolls or grows. */
export const anchorAtPosition = (view: EditorView, position: number): VirtualElement => ({
  contextElement: view.dom,
  getBoundingClientRect() {
    if (view.isDestroyed || position > view.state.doc.content.size) return new DOMRect()
    const { bottom, left, top } = view.coordsAtPos(position, 1)
    return new DOMRect(left, top, 0, bottom - top)
  },
})

type CaretPanelProps = {
  /** Must stay the same object while the position is the same. */
  anchor: VirtualElement
  children: ReactNode
  className?: string
  /** The panel is never wider than this element. */
  bounds?: HTMLElement | null
  side: 'top' | 'bottom'
}

/** A panel that floats at a position in the text while the editor keeps the focus. */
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
    // A hidden field couldn’t take the focus as it opens, so the panel is only transparent until it has its place.
    <div className="z-60" ref={refs.setFloating} style={{ ...floatingStyles, opacity: isPositioned ? undefined : 0 }}>
      <div className={floatingPanel(className)} onMouseDown={(event) => event.preventDefault()} style={style}>
        {children}
      </div>
    </div>,
    usePortalContainer(),
  )
}
