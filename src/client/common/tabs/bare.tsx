import type { ReactNode, Ref } from 'react'
import { cn } from '../../kit/tools/cn.ts'

/** Ends what a tab shows above the bars at the bottom of the window. They would cover the line in which one writes, or a page's buttons. */
export const ENDS_ABOVE_BARS = 'pb-(--foot-bars,0px) *:[--foot-bars:0px]'

/** Fills its container up to the edges. */
export const Bare = ({ children, head, ref }: { children: ReactNode; head: ReactNode; ref?: Ref<HTMLDivElement> }) => (
  <div className="flex min-h-0 flex-1 flex-col bg-background" data-file-pane="" ref={ref}>
    {head}
    <div className={cn('min-h-0 flex-1 overflow-auto', ENDS_ABOVE_BARS)}>{children}</div>
  </div>
)
