import type { ReactNode, Ref } from 'react'

/** Fills its container up to the edges. */
export const Bare = ({ children, head, ref }: { children: ReactNode; head: ReactNode; ref?: Ref<HTMLDivElement> }) => (
  <div className="flex min-h-0 flex-1 flex-col bg-background" data-file-pane="" ref={ref}>
    {head}
    <div className="min-h-0 flex-1 overflow-auto">{children}</div>
  </div>
)
