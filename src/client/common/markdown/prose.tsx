import type { ComponentProps } from 'react'
import { cn } from '../../kit/tools/cn.ts'

const PROSE_SIZES = { xs: 'prose-xs', sm: 'prose-sm', md: 'prose-md' } as const
const PROSE_HEADINGS = {
  session: 'prose-headings-session',
  document: 'prose-headings-document',
  card: 'prose-headings-card',
} as const

export type ProseProps = ComponentProps<'div'> & { size: keyof typeof PROSE_SIZES; headings: keyof typeof PROSE_HEADINGS }

/**
 * A container for formatted text. Each surface chooses the text size and the headings here. Everything inside is measured in em and scales
 * along.
 */
export const Prose = ({ className, headings, size, ...props }: ProseProps) => (
  <div data-prose="" {...props} className={cn('prose font-sans wrap-anywhere', PROSE_SIZES[size], PROSE_HEADINGS[headings], className)} />
)
