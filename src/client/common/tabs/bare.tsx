import type { ReactNode, Ref } from 'react'
import { cn } from '../../kit/tools/cn.ts'

/** Ends what a tab shows above the bars at the bottom of the window. They would cover the line in which one writes, or a page's buttons. */
export const ENDS_ABOVE_BARS = 'pb-(--foot-bars,0px) *:[--foot-bars:0px]'

type BareProps = {
  children: ReactNode
  /** The content itself ends above the bars where it has to, and its columns go down to the edge. */
  goesToEdge?: boolean
  head: ReactNode
  ref?: Ref<HTMLDivElement>
}

/** Fills its container up to the edges. */
export const Bare = ({ children, goesToEdge = false, head, ref }: BareProps) => (
  <div className="flex min-h-0 flex-1 flex-col bg-background" data-file-pane="" ref={ref}>
    {head}
    <div className={cn('min-h-0 flex-1 overflow-auto', !goesToEdge && ENDS_ABOVE_BARS)}>{children}</div>
  </div>
)
