/*
 * Lays out the inbox column: a head that edits the filters, and below it either the drafts or the
 * chats. Filters and density live in atoms, which the head writes and the lists are drawn from. A
 * changed filter reaches the head and the choice between drafts and chats at once, while the
 * chosen list gets its filters from a deferred render. Key presses that bubble up from anywhere in
 * the column go to the search.
 */
import { useAtom } from 'jotai'
import { useDeferredValue, useRef } from 'react'
import { late } from '../../../kit/ui/late.tsx'
import { InboxProjects } from '../projects/late-projects.ts'
import { useProjectPlaces } from '../projects/open-project.ts'
import { useProjectShift } from '../projects/use-project-shift.ts'
import { ChatList, type ChatListProps } from './chat-list.tsx'
import { chatFiltersAtom, type ChatFilters } from './filters.ts'
import { rowDensityAtom } from './row-density.tsx'
import { FilterHead } from './search/filter-head.tsx'
import { useChatSearch } from './search/use-chat-search.ts'

/**
 * Imported dynamically, so this module doesn't pull in the drafts code itself.
 */
const DraftList = late(async () => (await import('../drafts/draft-list.tsx')).DraftList)

/** Whether the list isn't filtered. A filtered list shows only matching chats, without the projects above them. */
const isWhole = ({ place, project, search, tags }: ChatFilters) =>
  place === 'inbox' && project === undefined && !search.trim() && !tags.length

type ChatPaneProps = Omit<ChatListProps, 'density' | 'filters'> & { onNew: () => void }

/** The content of the inbox column. It fills its container. */
export function ChatPane({ onNew, ...list }: ChatPaneProps) {
  const [filters, setFilters] = useAtom(chatFiltersAtom)
  const [density, setDensity] = useAtom(rowDensityAtom)
  const search = useChatSearch()
  const { openProject } = useProjectPlaces()
  // Wraps the projects and the list but not the head, so the project shift is handed only the part
  // below the filters.
  const shown = useRef<HTMLDivElement>(null)
  useProjectShift(shown, filters.project)
  // Defer the list, so that typed letters appear without waiting for it.
  const shownFilters = useDeferredValue(filters)
  return (
    <aside aria-label="Inbox" className="flex h-full min-h-0 flex-col bg-shell" onKeyDown={search.onKeyDown}>
      <FilterHead density={density} filters={filters} onDensity={setDensity} onFilters={setFilters} onNew={onNew} search={search} />
      <div className="flex min-h-0 flex-1 flex-col" ref={shown}>
        {isWhole(filters) && <InboxProjects onOpen={openProject} />}
        {filters.place === 'drafts' ? (
          <DraftList filters={shownFilters} />
        ) : (
          <ChatList {...list} density={density} filters={shownFilters} />
        )}
      </div>
    </aside>
  )
}
