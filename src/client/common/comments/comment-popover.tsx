import { useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { useIsActiveTab } from '../../kit/hooks/active-tab.ts'
import { useAppZoomStyle } from '../../kit/hooks/use-app-zoom-style.ts'
import { usePortalContainer } from '../../kit/hooks/use-portal-container.ts'
import { Button } from '../../kit/ui/button.tsx'
import { floatingPanel } from '../../kit/ui/primitive.tsx'
import type { CommentReference } from './comment-reference.ts'
import { useFloatingCard } from './use-floating-card.ts'
import './commented-words.css'

type AskPopoverProps = {
  reference: CommentReference
  /** The place in the file, in words. */
  target: string
  /** The initial text of the field. */
  instruction?: string
  /** Further actions for the place, at the start of the card's footer. */
  actions?: ReactNode
  submitLabel?: string
  onSubmit: (instruction: string) => void
  onCancel: () => void
  /** Called on Escape or a click outside the card, with the text written so far. */
  onLeave: (instruction: string) => void
  /** Called after each change. */
  onWrite?: (instruction: string) => void
}

/** The small card in which the person writes what they want at a place. */
export function AskPopover(props: AskPopoverProps) {
  const { actions, onCancel, onLeave, onSubmit, onWrite, reference, submitLabel = 'Add', target } = props
  const [words, setWords] = useState(props.instruction ?? '')
  const field = useRef<HTMLTextAreaElement>(null)
  const [opener] = useState(() => document.activeElement)
  const isUp = useIsActiveTab()
  const style = useAppZoomStyle()
  useMarkedWords(reference)
  /** Return the focus to where the person was. */
  const end = (act: () => void) => {
    act()
    if (opener instanceof HTMLElement && opener.isConnected) opener.focus({ preventScroll: true })
  }
  const card = useFloatingCard(
    reference,
    (by) => (by === 'escape' ? end(() => onLeave(words)) : onLeave(words)),
    () => {
      const text = field.current
      if (!text) return
      text.focus({ preventScroll: true })
      // A person who comes back to a comment writes on at its end.
      text.setSelectionRange(-1, -1)
      text.scrollTop = text.scrollHeight
    },
  )
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    end(() => onSubmit(words))
  }
  return createPortal(
    <div className="z-60" hidden={!isUp} ref={card}>
      <form
        aria-label={`Comment on ${target}`}
        className={floatingPanel('flex w-80 flex-col gap-2 p-2.5 shadow-float-md')}
        data-slot="ask-card"
        onSubmit={(event) => {
          event.preventDefault()
          end(() => onSubmit(words))
        }}
        role="dialog"
        style={style}
      >
        <span className="truncate px-0.5 text-xs text-muted-foreground" title={target}>
          {target}
        </span>
        <textarea
          aria-label="What should be done here"
          className="field-sizing-content max-h-40 min-h-10 resize-none bg-transparent px-0.5 text-sm outline-none placeholder:text-muted-foreground"
          onChange={({ target: { value } }) => {
            setWords(value)
            onWrite?.(value)
          }}
          onKeyDown={onKeyDown}
          placeholder="What should be done here?"
          ref={field}
          value={words}
        />
        <div className="flex items-center gap-1">
          {actions}
          <span className="grow" />
          <Button onClick={() => end(onCancel)} size="xs" type="button" variant="ghost">
            Cancel
          </Button>
          <Button size="xs" variant="brand">
            {submitLabel}
          </Button>
        </div>
      </form>
    </div>,
    usePortalContainer(),
  )
}

/** Keeps the selected text highlighted while the person writes about it. */
function useMarkedWords(reference: CommentReference): void {
  useLayoutEffect(() => {
    if (!(reference instanceof Range)) return undefined
    CSS.highlights.set('asked-words', new Highlight(reference))
    return () => void CSS.highlights.delete('asked-words')
  }, [reference])
}
