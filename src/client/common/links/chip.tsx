import { Children, cloneElement, isValidElement, type ComponentProps, type KeyboardEvent, type MouseEvent, type ReactNode } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import type { OpenEvent } from '../../kit/tools/open-gestures.ts'

/**
 * The style of a chip within text. It has the text's own size. A shadow gives it its height, because padding, even half a pixel, would
 * separate the first word from the rest.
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

/** How much of a word stays with the icon. An address counts as one word too, and must be able to break. */
const BEGINNING = /^\s*(?:\S\p{M}*){1,12}/u

/** Splits a label after its first word or, if that is long, after its beginning. Undefined for a label that starts with markup. */
function splitFirstWord(label: ReactNode): { first: ReactNode; rest: ReactNode } | undefined {
  const [first, ...others] = Children.toArray(label)
  // While text is streaming in, each word has an element of its own.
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

/** A clickable chip. It is an inline element, not a button, so that it can wrap with the surrounding text. */
export function ChipButton({ className, onActivate, ...props }: ChipButtonProps) {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return
    event.preventDefault()
    onActivate(event)
  }
  const onClick = (event: MouseEvent<HTMLElement>) => {
    onActivate(event)
    // Inside a link, a click on the chip must not also open the link.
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
