/*
 * Draws a search field that keeps no state and searches nothing itself. The caller passes the
 * words and the position text in, and hears of typing, steps and closing through the callbacks.
 * Enter and the arrow buttons share one callback, as do Escape and the close button.
 */
import { ChevronDown, ChevronUp, X } from 'lucide-react'
import type { Ref } from 'react'
import { cn } from '../tools/cn.ts'
import { IconButton } from '../ui/icon-button.tsx'
import { Spinner } from '../ui/spinner.tsx'

type FindRowProps = {
  className?: string
  /** The position among the matches, in words: "2 of 14". */
  found: string
  /**
   * This only disables the two buttons. Enter still asks for a step, so `onStep` has to cope with
   * there being no match.
   */
  hasMatches: boolean
  /** A step is on its way to a match. */
  isStepping?: boolean
  /** What is being searched. */
  label?: string
  onClose: () => void
  /**
   * True asks for the next match, false for the previous one.
   */
  onStep: (isForward: boolean) => void
  onWords: (words: string) => void
  ref?: Ref<HTMLInputElement>
  /**
   * The field shows exactly this, so `onWords` has to lead to a new value or the typing is undone.
   */
  words: string
}

/** The search field for a surface's own content, with buttons for the previous and next match. */
export const FindRow = ({
  className,
  found,
  hasMatches,
  isStepping,
  label = 'Find in this chat',
  onClose,
  onStep,
  onWords,
  ref,
  words,
}: FindRowProps) => (
  <div
    className={cn(
      'flex h-10 w-80 max-w-full items-center gap-0.5 rounded-xl bg-popover pr-1.5 pl-3 text-sm shadow-float-sm transition-[opacity,translate] duration-(--time-settle) starting:-translate-y-2 starting:opacity-0',
      className,
    )}
    data-slot="find-row"
    onKeyDown={(event) => {
      // The handler is on the row, so Escape also works while one of the buttons has the focus.
      if (event.key !== 'Escape') return
      // Otherwise a handler further out would get the same key and might close more than this row.
      event.stopPropagation()
      onClose()
    }}
    role="search"
  >
    <input
      aria-label={label}
      className="min-w-0 grow bg-transparent outline-none placeholder:text-muted-foreground"
      onChange={({ currentTarget }) => onWords(currentTarget.value)}
      onKeyDown={(event) => {
        // While an input method is composing, Enter accepts its suggestion and must not step.
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
        event.preventDefault()
        onStep(!event.shiftKey)
      }}
      placeholder="Find"
      ref={ref}
      spellCheck={false}
      value={words}
    />
    {isStepping && <Spinner className="mr-1 size-3.5 text-muted-foreground" />}
    <span aria-live="polite" className="mr-1 shrink-0 text-xs text-muted-foreground tabular-nums">
      {found}
    </span>
    <IconButton disabled={!hasMatches} icon={ChevronUp} onClick={() => onStep(false)} tooltip="Previous match" />
    <IconButton disabled={!hasMatches} icon={ChevronDown} onClick={() => onStep(true)} tooltip="Next match" />
    <IconButton icon={X} onClick={onClose} tooltip="Close" />
  </div>
)
