import { useAtom } from 'jotai'
import { ChevronDown, Plus, Search } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { useProject } from '../../projects/state/projects-query.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../../../kit/ui/dropdown-menu.tsx'
import { SearchField, type SearchToken } from '../../../../kit/ui/search-field.tsx'
import { ToolbarTooltip } from '../../../../kit/ui/toolbar-tooltip.tsx'
import { InboxProjectHead } from '../../projects/late-projects.ts'
import { NO_FILTERS, type ChatFilters } from '../filters.ts'
import { DENSITY_LABELS, ROW_DENSITIES, RowDensityIcon, type RowDensity } from '../row-density.tsx'
import { chatSearchAskedAtom } from './search-asked.ts'
import type { ChatSearch } from './use-chat-search.ts'

/** The filters that the search offers besides text. */
const NARROWINGS: (SearchToken & { filters: Partial<ChatFilters> })[] = [
  { id: 'unread', label: 'Unread', filters: { tags: ['unread'] } },
  { id: 'starred', label: 'Starred', filters: { tags: ['starred'] } },
  { id: 'drafts', label: 'Drafts', filters: { place: 'drafts' } },
  { id: 'archived', label: 'Archived', filters: { place: 'archived' } },
]
const narrowingsOf = ({ place, tags }: ChatFilters) =>
  NARROWINGS.filter(({ filters }) => (filters.place ? filters.place === place : filters.tags?.every((tag) => tags.includes(tag))))
const narrowedBy = (tokens: readonly SearchToken[]): Pick<ChatFilters, 'place' | 'tags'> =>
  Object.assign(
    { place: NO_FILTERS.place, tags: NO_FILTERS.tags },
    ...tokens.map(({ id }) => NARROWINGS.find((each) => each.id === id)?.filters),
  )

type FilterHeadProps = {
  density: RowDensity
  filters: ChatFilters
  onDensity: (density: RowDensity) => void
  onFilters: (filters: ChatFilters) => void
  onNew: () => void
  search: ChatSearch
}

/** The header of the inbox: its filter, the search, the row size, and the button for a new chat. */
export function FilterHead({ density, filters, onDensity, onFilters, onNew, search }: FilterHeadProps) {
  const field = useRef<HTMLInputElement>(null)
  const [isAsked, setAsked] = useAtom(chatSearchAskedAtom)
  // The field takes the focus as it is rendered, so that the person's next key already goes there.
  useLayoutEffect(() => {
    if (!isAsked) return
    setAsked(false)
    field.current?.focus()
    field.current?.select()
  }, [isAsked, setAsked])

  const picked = narrowingsOf(filters)
  const project = useProject(filters.project)
  const searchLabel = project ? `Search “${project.name}”` : 'Search chats'
  return (
    <div className="flex h-(--bar-height) shrink-0 items-center gap-0.5 pr-2 pl-2.5">
      {search.isOpen ? (
        <SearchField
          field={field}
          label={searchLabel}
          onDown={focusFirstFound}
          onLeave={search.end}
          onSearch={(words) => onFilters({ ...filters, search: words })}
          onTokens={(tokens) => onFilters({ ...filters, ...narrowedBy(tokens) })}
          search={filters.search}
          suggestions={NARROWINGS.filter((each) => !picked.includes(each))}
          tokens={picked}
        />
      ) : (
        <>
          {filters.project !== undefined && <InboxProjectHead project={filters.project} />}
          {filters.project === undefined && (
            <DropdownMenu>
              <DropdownMenuTrigger asChild>
                <Button className="h-7 min-w-0 shrink gap-1 rounded-sm px-1.5 font-semibold" variant="ghost">
                  <span className="truncate">{picked.map(({ label }) => label).join(', ') || 'Inbox'}</span>
                  <ChevronDown size={12} />
                </Button>
              </DropdownMenuTrigger>
              <DropdownMenuContent align="start">
                <DropdownMenuRadioGroup
                  onValueChange={(id: string) => onFilters({ ...filters, ...narrowedBy([{ id, label: '' }]) })}
                  value={picked[0]?.id ?? 'inbox'}
                >
                  <DropdownMenuRadioItem value="inbox">Inbox</DropdownMenuRadioItem>
                  {NARROWINGS.map(({ id, label }) => (
                    <DropdownMenuRadioItem key={id} value={id}>
                      {label}
                    </DropdownMenuRadioItem>
                  ))}
                </DropdownMenuRadioGroup>
              </DropdownMenuContent>
            </DropdownMenu>
          )}
          <span className="flex-1" />
          <ToolbarTooltip label={searchLabel}>
            <Button onClick={() => setAsked(true)} size="icon" variant="ghost">
              <Search size={16} />
            </Button>
          </ToolbarTooltip>
          <DropdownMenu>
            <ToolbarTooltip label="Rows">
              <DropdownMenuTrigger asChild>
                <Button size="icon" variant="ghost">
                  <RowDensityIcon density={density} />
                </Button>
              </DropdownMenuTrigger>
            </ToolbarTooltip>
            <DropdownMenuContent align="end">
              <DropdownMenuRadioGroup onValueChange={onDensity} value={density}>
                {ROW_DENSITIES.map((each) => (
                  <DropdownMenuRadioItem key={each} value={each}>
                    <RowDensityIcon density={each} />
                    {DENSITY_LABELS[each]}
                  </DropdownMenuRadioItem>
                ))}
              </DropdownMenuRadioGroup>
            </DropdownMenuContent>
          </DropdownMenu>
          <Button className="ml-1 h-7 gap-1 rounded-md px-2.5 pl-2" onClick={onNew}>
            <Plus size={14} />
            New
          </Button>
        </>
      )}
    </div>
  )
}

/** Moves the focus from the search field to the first result. */
function focusFirstFound(): boolean {
  const row = document.querySelector<HTMLElement>('[data-chat-list] [data-entry]')
  row?.focus()
  return row !== null
}
