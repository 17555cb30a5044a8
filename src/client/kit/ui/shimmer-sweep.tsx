import type { ReactNode } from 'react'
import { cn } from '../tools/cn.ts'

/**
 * The moving highlight over a line of text while something is in progress. It must be the last child of a span with the class "shiny-text"
 * or "brand-shiny-text" and the same text. Screen readers only read the text once. If the text changes, it needs a new element, because the
 * browser keeps the shapes of the old letters.
 */
export const ShimmerSweep = ({ text }: { text: string }) => (
  <span aria-hidden className="shimmer-sweep" data-text={text} key={text}>
    <span data-text={text} />
  </span>
)

/** The moving highlight around a card's border. Its box must cover the card from outside, because the card would clip it. */
export const BorderSweep = ({ className }: { className?: string }) => <span aria-hidden className={cn('border-sweep', className)} />

/** The moving highlight of an icon. Pass the same icon again, after the first one, in a box with the class "brand-shiny-icon". */
export const IconGlint = ({ children }: { children?: ReactNode }) => (
  <span aria-hidden className="icon-glint">
    {children}
  </span>
)
