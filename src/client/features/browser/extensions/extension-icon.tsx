import { Puzzle } from 'lucide-react'
import type { ListedExtension } from '../../../../shared/browser/extensions.ts'
import { cn } from '../../../kit/tools/cn.ts'

type ExtensionIconProps = { className?: string; extension: Pick<ListedExtension, 'icon'> }

/** An extension's own icon, or a general one if it has none. */
export const ExtensionIcon = ({ className, extension: { icon } }: ExtensionIconProps) =>
  icon === null ? (
    <Puzzle absoluteStrokeWidth aria-hidden className={cn('size-4 text-muted-foreground', className)} strokeWidth={1.5} />
  ) : (
    <img alt="" className={cn('size-4 object-contain', className)} draggable={false} src={icon} />
  )
