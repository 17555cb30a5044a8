import { useQueryClient } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { Star } from 'lucide-react'
import { memo, useState, type RefObject } from 'react'
import type { ClickGestures } from '../../../../hooks/open-files/click-gestures.ts'
import { useChatRename } from '../../../../lib/chat-actions/rename-chat.ts'
import { cn } from '../../../../lib/cn.ts'
import { CLOCK_TIME } from '../../../../lib/format-time.ts'
import { late } from '../../../late.tsx'
import { RowProject, TagControl } from '../../projects/late-projects.ts'
import type { RowDensity } from '../row-density.tsx'
import { Marked } from '../search/marked.tsx'
import { listedActionsOf, RowControl } from './row-actions.tsx'
import { RowDot, RowPeek } from './row-marks.tsx'
import { TitleField } from './title-field.tsx'

const ChatHolds = late(async () => (await import('./chat-holds.tsx')).ChatHolds)

/** What a row asks of its list. */
export type ListHandlers = {
  /** The chat is about to leave or come back: the list may move its focus. */
  onArchived: (chat: ChatListRow) => void
  /** A plain click opens it beside the list, the others in a tab or a window of its own. */
  clicksOf: (chat: ChatListRow) => ClickGestures
  /** Opens the chat in a small window of its own. */
  onPopOut?: (chat: ChatListRow) => void
  onRenamed: (chat: ChatListRow) => void
}

type ListedChatProps = {
  canPopOut: boolean
  chat: ChatListRow
  density: RowDensity
  /** Read at the moment they run: a row never draws again because a handler changed. */
  handlers: RefObject<ListHandlers>
  /** Whether the chat's menu is up. */
  hasMenu: boolean
  /** The entry's place in the list. */
  index: number
  /** Whether the chat is what the window shows. */
  isOpen: boolean
  /** Whether the Tab key reaches this row. */
  isReached: boolean
  isRenaming: boolean
  search: string
}

/** What comes with the pointer lies over the row's words, which have all of it until then. */
const comesOver = (isOpen: boolean) =>
  cn(
    'absolute right-1.5 [mask-image:linear-gradient(to_right,transparent,black_1rem)] pl-4 opacity-0 group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100',
    isOpen ? 'bg-background' : 'bg-[linear-gradient(var(--accent),var(--accent)),linear-gradient(var(--shell),var(--shell))]',
  )

/** One chat of the inbox. It draws anew only when its chat changes. */
export const ListedChat = memo(function ListedChat(props: ListedChatProps) {
  const { chat, density, handlers, hasMenu, index, isOpen, isReached, isRenaming, search } = props
  // A list that scrolls fast draws many rows: controls come with the pointer or the keyboard.
  const [isNear, setNear] = useState(false)
  // Its picker keeps its place while it is up.
  const [isFiling, setFiling] = useState(false)
  const come = () => setNear(true)
  return (
    <div
      className={cn(
        'group/row relative h-full rounded-md text-foreground select-none',
        isOpen ? 'bg-background shadow-xs-soft' : 'hover:bg-accent',
        hasMenu && !isOpen && 'bg-accent',
      )}
      onFocus={come}
      onPointerEnter={come}
      onPointerLeave={({ currentTarget }) => setNear(currentTarget.contains(document.activeElement))}
    >
      <button
        aria-current={isOpen ? 'page' : undefined}
        className="relative flex size-full flex-col gap-0.5 rounded-md py-2 pr-2.5 pl-4.5 text-left -outline-offset-3"
        data-entry={index}
        data-open={isOpen || undefined}
        onAuxClick={(event) => handlers.current.clicksOf(chat).onAuxClick(event)}
        onClick={(event) => handlers.current.clicksOf(chat).onClick(event)}
        onMouseDown={(event) => handlers.current.clicksOf(chat).onMouseDown(event)}
        tabIndex={isReached ? 0 : -1}
        type="button"
      >
        <RowDot chat={chat} density={density} />
        <span className={cn('flex w-full items-center gap-1.5', isRenaming && 'invisible')}>
          {chat.project !== undefined && <RowProject project={chat.project} />}
          <span
            className={cn('min-w-0 truncate text-sm', !chat.starred && 'flex-1', chat.unread ? 'font-semibold' : 'font-medium')}
            dir="auto"
          >
            <Marked search={search} text={chat.title} />
          </span>
          {chat.starred && (
            <Star aria-label="Starred" className="mr-auto shrink-0 fill-current text-muted-foreground" role="img" size={12} />
          )}
          <span className="shrink-0 text-xs text-muted-foreground tabular-nums group-hover/row:invisible group-has-focus-visible/row:invisible">
            {CLOCK_TIME.format(chat.lastUserMessageAt)}
          </span>
        </span>
        {density !== 'one' && (
          <span
            className={cn(
              'w-full overflow-hidden text-xs text-muted-foreground wrap-anywhere',
              density === 'three' ? 'line-clamp-2' : 'line-clamp-1',
            )}
            dir="auto"
          >
            <RowPeek chat={chat} search={search} />
          </span>
        )}
      </button>
      {isRenaming && <RowRename chat={chat} onEnd={() => handlers.current.onRenamed(chat)} />}
      {(isNear || isFiling) && !isRenaming && <RowControls {...props} isFiling={isFiling} onFiling={setFiling} />}
      {isNear && !isRenaming && density !== 'one' && (
        <span className={cn('bottom-1.5', comesOver(isOpen))}>
          <ChatHolds chat={chat} tabIndex={isReached ? 0 : -1} />
        </span>
      )}
    </div>
  )
})

type RowControlsProps = ListedChatProps & { isFiling: boolean; onFiling: (isFiling: boolean) => void }

function RowControls({ canPopOut, chat, handlers, isFiling, isOpen, isReached, onFiling }: RowControlsProps) {
  const client = useQueryClient()
  return (
    <div className={cn('top-1.25 flex', comesOver(isOpen), isFiling && 'opacity-100')}>
      <TagControl chat={chat} onOpenChange={onFiling} open={isFiling} tabIndex={isReached ? 0 : -1} />
      {listedActionsOf({ canPopOut, chat, client, handlers }).map((action) => (
        <RowControl action={action} key={action.id} tabIndex={isReached ? 0 : -1} />
      ))}
    </div>
  )
}

const RowRename = ({ chat, onEnd }: { chat: ChatListRow; onEnd: () => void }) => (
  <TitleField className="absolute top-1.5 right-1.5 left-3 h-5.5" rename={useChatRename(chat, { beginsOpen: true, onClose: onEnd })} />
)

/** The words over a group of entries. */
export const ListHeading = ({ text }: { text: string }) => (
  <h3 className="flex h-full items-end truncate px-4.5 pb-1.25 text-xs font-medium text-muted-foreground">{text}</h3>
)
