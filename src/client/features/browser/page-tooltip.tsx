import { hostPathOfFileUrl } from '@tesselwick/shared/file-urls.ts'
import type { ComponentProps, ReactNode } from 'react'
import { PathWords } from '../../common/files/trail/path-words.tsx'
import { cn } from '../../kit/tools/cn.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../kit/ui/tooltip.tsx'
import { readableAddress } from '../../common/links/page-address.ts'

const EDGE_PX = 10

type PageTooltipProps = Omit<ComponentProps<typeof TooltipTrigger>, 'asChild' | 'title'> & {
  /** The row itself. It also receives all other props. */
  children: ReactNode
  title?: string | undefined
  url: string
}

/** Shows a page's full title and address when the pointer is over its row. */
export function PageTooltip({ children, title, url, ...props }: PageTooltipProps) {
  const path = hostPathOfFileUrl(url)
  return (
    // Once the pointer is over a page, the window gets no more events. So the tooltip has to close as soon as the pointer leaves the row.
    <Tooltip disableHoverableContent>
      <TooltipTrigger {...props} asChild>
        {children}
      </TooltipTrigger>
      <TooltipContent className="grid gap-0.5 text-pretty" collisionPadding={EDGE_PX} maxWidth="22rem">
        {title && <span className="font-medium wrap-break-word">{title}</span>}
        <span className={cn(path === undefined ? 'break-all' : 'wrap-anywhere', title && 'text-muted-foreground')}>
          {path === undefined ? readableAddress(url) : <PathWords path={path} />}
        </span>
      </TooltipContent>
    </Tooltip>
  )
}
