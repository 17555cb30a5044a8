import type { ReactElement } from 'react'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../kit/ui/tooltip.tsx'
import { whenDrawn } from '../../../kit/ui/late.tsx'

/** It asks the app for the names of disks and chats, which a page that only draws text can't. */
const PathWords = whenDrawn(async () => (await import('./path-words.tsx')).PathWords)

type PathTooltipProps = {
  /** The element that names a file or folder. It also receives what opens the tooltip. */
  children: ReactElement
  /** One path or several. Without any, there is no tooltip. */
  path: string | readonly string[] | undefined
}

/** Shows where a file or folder is, as the person knows it, when the pointer rests on its name. */
export function PathTooltip({ children, path = [] }: PathTooltipProps) {
  const paths = typeof path === 'string' ? [path] : path
  if (!paths.length) return children
  return (
    <Tooltip disableHoverableContent>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent className="grid gap-0.5 text-pretty" maxWidth="26rem">
        {paths.map((one) => (
          <PathWords key={one} path={one} />
        ))}
      </TooltipContent>
    </Tooltip>
  )
}
