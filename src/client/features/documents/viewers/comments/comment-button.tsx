/*
 * Floats a button for asking about a selection beside the place that `reference` describes. It is
 * drawn through a portal, and positioned as soon as its element exists, before the browser paints.
 * A click asks; Escape dismisses.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { ASK_SHORTCUT } from '../../../../../shared/shortcuts.ts'
import { useAppZoomStyle } from '../../../../kit/hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../../../../kit/hooks/use-portal-container.ts'
import { formatAcceleratorText } from '../../../../kit/tools/format-accelerator.ts'
import { TesselwickGlyph } from '../../../../kit/ui/glyph-button.tsx'
import type { CommentReference } from '../../../../common/comments/comment-reference.ts'
import { placeBeside } from '../../../../common/comments/use-floating-card.ts'

/**
 * A new `reference` object has the button placed afresh, so callers should keep the same one for
 * as long as the selection stays.
 */
type AskButtonProps = { reference: CommentReference; onAsk: () => void; onDismiss?: () => void }

export function AskButton({ onAsk, onDismiss, reference }: AskButtonProps) {
  // State and not a ref, because the effect that places the element has to run once it is there.
  const [element, setElement] = useState<HTMLElement | null>(null)
  useLayoutEffect(() => (element ? placeBeside({ element, isTied: true, placement: 'top', reference }) : undefined), [element, reference])
  // Calls the latest `onDismiss`, so the listener below can be added once and needn't follow each
  // new callback.
  const dismiss = useEffectEvent(() => onDismiss?.())
  useEffect(() => {
    // Heard on the document, because pressing the button doesn't move the focus to it.
    const onKey = ({ key }: KeyboardEvent) => key === 'Escape' && dismiss()
    document.addEventListener('keydown', onKey)
    return () => document.removeEventListener('keydown', onKey)
  }, [])
  const style = useAppZoomStyle()
  return createPortal(
    <div
      className="z-60"
      data-ask-selection=""
      // Pressing the button would otherwise clear the selection that the question is about.
      onMouseDown={(event) => event.preventDefault()}
      onPointerDown={(event) => event.stopPropagation()}
      ref={setElement}
    >
      <button
        className="flex h-8 items-center gap-1.5 rounded-lg bg-popover px-2.5 text-sm font-medium text-popover-foreground shadow-float-md transition-colors hover:bg-accent"
        onClick={onAsk}
        style={style}
        title={formatAcceleratorText(ASK_SHORTCUT.accelerator)}
        type="button"
      >
        <TesselwickGlyph className="text-brand-ink" size={14} />
        Ask
      </button>
    </div>,
    usePortalContainer(),
  )
}
