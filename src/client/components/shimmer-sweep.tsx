import type { ReactNode } from 'react'
import { cn } from '../lib/cn.ts'

/**
 * The glint over a line at work, as the last child of a span of class "shiny-text" or "brand-shiny-text" that says the same text.
 * Screen readers find the text once. A changed text gets a new element, since the engine keeps the first one's letter shapes.
 */
export const ShimmerSweep = ({ text }: { text: string }) => (
  <span aria-hidden className="shimmer-sweep" data-text={text} key={text}>
    <span data-text={text} />
  </span>
)

/** The glint round a card's edge, in a box that lies over the card, not inside it: the card would cut it off. */
export const BorderSweep = ({ className }: { className?: string }) => <span aria-hidden className={cn('border-sweep', className)} />

/** The glint of an icon: the icon once more, after the first one, in a box of class "brand-shiny-icon". */
export const IconGlint = ({ children }: { children?: ReactNode }) => (
  <span aria-hidden className="icon-glint">
    {children}
  </span>
)
