import type { ComponentProps } from 'react'
import { cn } from '../../lib/cn.ts'

const PROSE_SIZES = { xs: 'prose-xs', sm: 'prose-sm', md: 'prose-md' } as const
const PROSE_HEADINGS = {
  session: 'prose-headings-session',
  document: 'prose-headings-document',
  card: 'prose-headings-card',
} as const

export type ProseProps = ComponentProps<'div'> & { size: keyof typeof PROSE_SIZES; headings: keyof typeof PROSE_HEADINGS }

/** Written text. Each surface picks its size and headings here; what stands inside is measured in em and follows. */
export const Prose = ({ className, headings, size, ...props }: ProseProps) => (
  <div data-prose="" {...props} className={cn('prose font-sans wrap-anywhere', PROSE_SIZES[size], PROSE_HEADINGS[headings], className)} />
)
