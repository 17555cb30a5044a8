import { useAtom } from 'jotai'
import { useDeferredValue } from 'react'
import { ChatList, type ChatListProps } from './chat-list.tsx'
import { chatFiltersAtom } from './filters.ts'
import { rowDensityAtom } from './row-density.tsx'
import { FilterHead } from './search/filter-head.tsx'

type ChatPaneProps = Omit<ChatListProps, 'density' | 'filters'> & { onNew: () => void }

/** The inbox column. Its width is that of what it stands in. */
export function ChatPane({ onNew, ...list }: ChatPaneProps) {
  const [filters, setFilters] = useAtom(chatFiltersAtom)
  const [density, setDensity] = useAtom(rowDensityAtom)
  return (
    <aside aria-label="Inbox" className="flex h-full min-h-0 flex-col bg-shell">
      <FilterHead density={density} filters={filters} onDensity={setDensity} onFilters={setFilters} onNew={onNew} />
      {/* A typed letter shows before the list has followed it. */}
      <ChatList {...list} density={density} filters={useDeferredValue(filters)} />
    </aside>
  )
}
