/*
 * Puts content into a scrolling viewport and lays a narrow vertical bar beside it. Props and
 * classes go to the root, and the viewport fills that root, so a caller limits the height on
 * ScrollArea itself.
 */
import { ScrollArea as Primitive } from '@base-ui/react/scroll-area'
import { cn } from '../tools/cn.ts'
import type { PartProps } from './primitive.tsx'

/** A scrolling box with its own narrow scroll bars. */
export const ScrollArea = ({ children, className, ...props }: PartProps<typeof Primitive.Root>) => (
  <Primitive.Root data-slot="scroll-area" {...props} className={cn('relative', className)}>
    <Primitive.Viewport className="size-full rounded-[inherit]" data-slot="scroll-area-viewport">
      {children}
    </Primitive.Viewport>
    <ScrollBar />
    <Primitive.Corner />
  </Primitive.Root>
)

/**
 * `orientation` is taken out of the props because it also picks the classes, so it has to be
 * handed to the primitive again. Vertical is the default, which ScrollArea relies on.
 */
const ScrollBar = ({ className, orientation = 'vertical', ...props }: PartProps<typeof Primitive.Scrollbar>) => (
  <Primitive.Scrollbar
    data-slot="scroll-area-scrollbar"
    orientation={orientation}
    {...props}
    className={cn(
      'flex touch-none p-px select-none',
      orientation === 'vertical' ? 'h-full w-2.5 border-l border-l-transparent' : 'h-2.5 flex-col border-t border-t-transparent',
      className,
    )}
  >
    <Primitive.Thumb className="flex-1 rounded-full bg-border" data-slot="scroll-area-thumb" />
  </Primitive.Scrollbar>
)
