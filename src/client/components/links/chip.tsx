import { Children, cloneElement, isValidElement, type ComponentProps, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react'
import { cn } from '../../lib/cn.ts'
import type { OpenEvent } from './open-gestures.ts'

/**
 * A thing named within text. Its size is the text's own. A shadow makes it higher than its words: padding of half a pixel would
 * set the first word off from the rest.
 */
export const INLINE_CHIP_CLASS_NAME =
  'inline-chip inline rounded-xs bg-accent box-decoration-clone px-[0.3em] text-foreground no-underline shadow-[0_0_0_0.08em_var(--accent)] transition-[background-color,box-shadow] hover:bg-secondary hover:shadow-[0_0_0_0.08em_var(--secondary)]'
export const INLINE_CHIP_ICON_CLASS_NAME = 'size-[0.9em]'
export const INLINE_CHIP_ICON_SLOT_CLASS_NAME =
  'mr-[0.3em] inline-flex empty:hidden translate-y-[0.08em] align-baseline text-muted-foreground'

/** An icon with its label. The icon stays on the line of the label's first word. */
export function ChipBody({ children, icon }: { children?: ReactNode; icon: ReactNode }) {
  const slot = <span className={INLINE_CHIP_ICON_SLOT_CLASS_NAME}>{icon}</span>
  const split = splitFirstWord(children)
  if (!split)
    return (
      <>
        {slot}
        {children}
      </>
    )
  return (
    <>
      <span className="whitespace-nowrap">
        {slot}
        {split.first}
      </span>
      {split.rest}
    </>
  )
}

/** As much of a word as stays with the icon: an address is one word too, and has to break. */
const BEGINNING = /^\s*(?:\S\p{M}*){1,12}/u

/** A label's first word, or its beginning, and what follows it. Nothing for a label that begins with markup. */
function splitFirstWord(label: ReactNode): { first: ReactNode; rest: ReactNode } | undefined {
  const [first, ...others] = Children.toArray(label)
  // Words that enter one by one stand in elements of their own.
  const isArriving = isValidElement<{ children?: ReactNode }>(first) && 'data-stream-word' in first.props
  const text = isArriving ? first.props.children : first
  const [beginning] = (typeof text === 'string' && BEGINNING.exec(text)) || []
  if (beginning === undefined) return undefined
  const rest = (text as string).slice(beginning.length)
  if (!isArriving) return { first: beginning, rest: [rest, ...others] }
  if (!rest) return { first, rest: others }
  return { first: cloneElement(first, {}, beginning), rest: [cloneElement(first, { key: 'rest' }, rest), ...others] }
}

type ChipButtonProps = Omit<ComponentProps<'span'>, 'onClick'> & { onActivate: (event: OpenEvent) => void }

/** A chip that does something. It stays inline, so that it breaks with the text around it, which a button would not. */
export function ChipButton({ className, onActivate, ...props }: ChipButtonProps) {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    onActivate(event)
  }
  const onClick = (event: MouseEvent<HTMLElement>) => {
    onActivate(event)
    // A picture that waits in a link is asked for alone.
    if (!event.currentTarget.closest('a')) return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <span
      role="button"
      tabIndex={0}
      {...props}
      className={cn(INLINE_CHIP_CLASS_NAME, 'cursor-default', className)}
      onClick={onClick}
      onKeyDown={onKeyDown}
    />
  )
}
