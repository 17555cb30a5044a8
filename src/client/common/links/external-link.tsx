import type { ComponentProps, MouseEvent } from 'react'
import { cn } from '../../kit/tools/cn.ts'
import { useOpenGestures } from '../../kit/tools/open-gestures.ts'

type ExternalLinkProps = ComponentProps<'a'> & { addReferral?: boolean }

/** A real link, so that its address can be seen and copied. The surrounding surface decides where it opens. */
export function ExternalLink({ addReferral = true, className, href, onClick, ...props }: ExternalLinkProps) {
  const gestures = useOpenGestures({ kind: 'page', url: href ?? '' }, { addReferral })
  const click = (event: MouseEvent<HTMLAnchorElement>) => {
    gestures.onClick(event)
    onClick?.(event)
  }
  return (
    <a
      {...props}
      className={cn('cursor-pointer', className)}
      href={href}
      onAuxClick={gestures.onAuxClick}
      onClick={click}
      onContextMenu={gestures.onContextMenu}
      rel="noreferrer"
    />
  )
}
