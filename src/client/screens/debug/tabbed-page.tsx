import type { ComponentType } from 'react'
import { DebugPageScroller, DebugTabBar, useDebugTab } from './debug-state.tsx'

type TabbedPageProps = {
  pageId: string
  /** By id. An unknown id shows the first tab. */
  tabs: Readonly<Record<string, ComponentType>>
}

/** A page with its tabs above the current one. */
export function TabbedPage({ pageId, tabs }: TabbedPageProps) {
  const shown = useDebugTab(pageId)
  const Tab = Object.hasOwn(tabs, shown) ? tabs[shown] : Object.values(tabs)[0]
  return (
    <div className="flex h-full flex-col">
      <DebugTabBar pageId={pageId} />
      {/* With a key, each tab starts at the top. */}
      <DebugPageScroller className="@container h-auto min-h-0 flex-1" key={shown}>
        <div className="grid grid-cols-[minmax(0,1fr)] gap-7 px-9 py-7 text-sm">
          <Tab />
        </div>
      </DebugPageScroller>
    </div>
  )
}
