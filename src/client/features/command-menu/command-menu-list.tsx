import { useAtomValue } from 'jotai'
import { useDeferredValue, useEffect, useRef } from 'react'
import { isWorkspaceOpenAtom, NOT_OPEN_YET } from '../../common/base/workspace-open.ts'
import { cn } from '../../kit/tools/cn.ts'
import { Delayed } from '../../kit/ui/delayed.tsx'
import { FuzzyHighlight } from '../../kit/ui/fuzzy-highlight.tsx'
import type { CommandMenuItem, CommandMenuRow } from './menu-row.ts'
import type { CommandMenuSelection } from './menu-selection.ts'

/** Shorter words find nothing yet when searching on a site. */
const SHORTEST_BANG_WORDS = 3
/** The list has no room for more. Each letter draws only these at once, and the others a frame later. */
const ROWS_IN_VIEW = 12

type CommandMenuListProps = {
  /** Set when the words are for a site's own search. */
  isBang?: boolean
  /** Set while more may be found. */
  isSearching?: boolean
  itemClassName?: string
  listId: string
  rows: readonly CommandMenuRow[]
  selection: CommandMenuSelection
  words: string
}

/** The command menu's results. In the menu itself, the list always fills its space, so that nothing jumps while the person types. */
export function CommandMenuList(props: CommandMenuListProps) {
  const { isBang = false, isSearching = false, itemClassName, listId, rows, selection, words } = props
  const isOpen = useAtomValue(isWorkspaceOpenAtom)
  const saysNothing = !rows.length && !isSearching && !(isBang && words.length < SHORTEST_BANG_WORDS)
  return (
    <div
      aria-label="Suggestions"
      className="h-80 min-h-0 scroll-py-1 overflow-x-hidden overflow-y-auto overscroll-contain p-1"
      id={listId}
      role="listbox"
    >
      {/* Large disks take a while. */}
      {!rows.length && isSearching && (
        <p className="grid h-full min-h-12 place-items-center text-muted-foreground">
          <Delayed>Searching…</Delayed>
        </p>
      )}
      {saysNothing && (
        <p className="grid h-full min-h-12 place-items-center text-center wrap-anywhere text-muted-foreground">
          {words && (isOpen ? `No chat, file, page, app or setting matches “${words}”` : NOT_OPEN_YET)}
          {!words && isOpen && <Delayed>Chats you start will show up here</Delayed>}
        </p>
      )}
      <Rows itemClassName={itemClassName} key={words} listId={listId} rows={rows} selection={selection} />
    </div>
  )
}

type RowsProps = Pick<CommandMenuListProps, 'itemClassName' | 'listId' | 'rows' | 'selection'>

function Rows({ itemClassName, listId, rows, selection }: RowsProps) {
  const list = useRef<HTMLDivElement>(null)
  const isWhole = useDeferredValue(true, false)
  useEffect(() => {
    if (isWhole) list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' })
  }, [isWhole, selection.id])
  return (
    <div ref={list} role="presentation">
      {(isWhole ? rows : rows.slice(0, ROWS_IN_VIEW)).map((row, index) =>
        row.type === 'heading' ? (
          <div className="px-2 pt-2.5 pb-1 text-xs font-medium text-muted-foreground first:pt-1.5" key={row.id} role="presentation">
            {row.label}
          </div>
        ) : (
          <ItemRow className={itemClassName} id={`${listId}-${index}`} item={row} key={row.id} selection={selection} />
        ),
      )}
    </div>
  )
}

type ItemRowProps = { className?: string; id: string; item: CommandMenuItem; selection: CommandMenuSelection }

const ItemRow = ({ className, id, item, selection }: ItemRowProps) => (
  <div
    aria-selected={item.id === selection.id}
    className={cn(
      'flex h-7 cursor-default items-center gap-2 rounded-sm px-2 select-none aria-selected:bg-accent [&_svg]:shrink-0 [&>svg]:text-muted-foreground',
      className,
    )}
    id={id}
    onClick={() => selection.choose(item)}
    // Keep the focus in the field.
    onMouseDown={(event) => event.preventDefault()}
    // Pointer movement rather than entering, so that a row doesn't get selected by scrolling under a resting pointer.
    onPointerMove={() => item.id !== selection.id && selection.select(item.id)}
    role="option"
  >
    <ItemContent item={item} />
  </div>
)

/** What a row shows, from its icon to the marks at its end. */
export const ItemContent = ({ item }: { item: CommandMenuItem }) => (
  <>
    {item.icon}
    {/* A long path is shortened before the name is. */}
    <span className={cn('truncate', item.detail ? 'max-w-7/10 shrink-0' : 'min-w-0')}>
      <FuzzyHighlight ranges={item.ranges} text={item.label} />
    </span>
    {item.detail && <span className="min-w-0 truncate text-xs text-muted-foreground">{item.detail}</span>}
    {item.dot}
    {item.trailing && <span className="ml-auto flex shrink-0 items-center gap-1.5">{item.trailing}</span>}
  </>
)
