import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../../../lib/cn.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import { readableAddress } from './page-address.ts'

const EDGE_PX = 10

type PageTooltipProps = Omit<ComponentProps<typeof TooltipTrigger>, 'asChild' | 'title'> & {
  /** The row itself. What else is given goes on to it. */
  children: ReactNode
  title?: string | undefined
  url: string
}

/** Shows under the pointer which page a row is: its whole title and its address. */
export function PageTooltip({ children, title, url, ...props }: PageTooltipProps) {
  return (
    // A pointer that goes into a page sends the window nothing more, so only leaving the row can close it.
    <Tooltip disableHoverableContent>
      <TooltipTrigger {...props} asChild>
        {children}
      </TooltipTrigger>
      <TooltipContent className="grid gap-0.5 text-pretty" collisionPadding={EDGE_PX} maxWidth="22rem">
        {title && <span className="font-medium wrap-break-word">{title}</span>}
        <span className={cn('break-all', title && 'text-muted-foreground')}>{readableAddress(url)}</span>
      </TooltipContent>
    </Tooltip>
  )
}
