import type { ComponentType } from 'react'
import { DebugPageScroller, DebugTabBar, useDebugTab } from './debug-state.tsx'

type TabbedPageProps = {
  pageId: string
  /** By their ids; a tab that is missing here shows the first one. */
  tabs: Readonly<Record<string, ComponentType>>
}

/** A page with its tabs over the one on show. */
export function TabbedPage({ pageId, tabs }: TabbedPageProps) {
  const shown = useDebugTab(pageId)
  const Tab = Object.hasOwn(tabs, shown) ? tabs[shown] : Object.values(tabs)[0]
  return (
    <div className="flex h-full flex-col">
      <DebugTabBar pageId={pageId} />
      {/* With a key, each tab starts at its top. */}
      <DebugPageScroller className="@container h-auto min-h-0 flex-1" key={shown}>
        <div className="grid grid-cols-[minmax(0,1fr)] gap-7 px-9 py-7 text-sm">
          <Tab />
        </div>
      </DebugPageScroller>
    </div>
  )
}
