import { useQueryClient } from '@tanstack/react-query'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { Star } from 'lucide-react'
import { memo, useState, type RefObject } from 'react'
import type { ClickGestures } from '../../../../kit/tools/click-gestures.ts'
import { useChatRename } from '../../../../common/chats/rename-chat.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { CLOCK_TIME } from '../../../../kit/tools/format-time.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { RowProject, TagControl } from '../../projects/late-projects.ts'
import type { RowDensity } from '../row-density.tsx'
import { Marked } from '../search/marked.tsx'
import { listedActionsOf, RowControl } from './row-actions.tsx'
import { RowDot, RowPeek } from './row-marks.tsx'
import { TitleField } from './title-field.tsx'

const ChatHolds = late(async () => (await import('./chat-holds.tsx')).ChatHolds)

/** What a row can ask its list to do. */
export type ListHandlers = {
  /** The chat is about to leave or return to the list, which may have to move its focus. */
  onArchived: (chat: ChatListRow) => void
  /** The click handlers: a plain click opens the chat beside the list, others in a new tab or window. */
  clicksOf: (chat: ChatListRow) => ClickGestures
  /** Opens the chat in a small window. */
  onPopOut?: (chat: ChatListRow) => void
  onRenamed: (chat: ChatListRow) => void
}

type ListedChatProps = {
  canPopOut: boolean
  chat: ChatListRow
  density: RowDensity
  /** A ref, so that rows don't re-render when a handler changes. */
  handlers: RefObject<ListHandlers>
  hasMenu: boolean
  index: number
  /** The project whose chats the list shows. Their rows don't repeat it. */
  inProject: string | undefined
  /** Whether the window shows this chat. */
  isOpen: boolean
  /** Whether the Tab key reaches this row. */
  isReached: boolean
  isRenaming: boolean
  /** What a search found in the chat, if not in this row. */
  line?: string
  search: string
}

/** The controls appear over the time and the end of the name, which fades out before them. So nothing moves. */
const FADES_ON_HOVER = 'group-hover/row:fade-end group-has-focus-visible/row:fade-end'
const ON_HOVER = 'opacity-0 group-hover/row:opacity-100 group-has-focus-visible/row:opacity-100'
/** What the chat holds appears on hover over the end of its latest text. */
const comesOver = (isOpen: boolean) =>
  cn(
    '[mask-image:linear-gradient(to_right,transparent,black_1rem)] pl-4',
    ON_HOVER,
    isOpen ? 'bg-background' : 'bg-[linear-gradient(var(--accent),var(--accent)),linear-gradient(var(--shell),var(--shell))]',
  )

/** One chat of the inbox. It re-renders only when its chat changes. */
export const ListedChat = memo(function ListedChat(props: ListedChatProps) {
  const { canPopOut, chat, density, handlers, hasMenu, index, inProject, isOpen, isReached, isRenaming, line, search } = props
  // Render the controls only once the pointer or the focus is near, because fast scrolling renders many rows.
  const [isNear, setNear] = useState(false)
  // Keep the controls while the project picker is open.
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
        <span
          className={cn(
            'flex w-full items-center gap-1.5',
            canPopOut ? '[--faded-end:4.25rem]' : '[--faded-end:2.75rem]',
            isFiling ? 'fade-end' : FADES_ON_HOVER,
            isRenaming && 'invisible',
          )}
        >
          {chat.project !== undefined && chat.project !== inProject && <RowProject project={chat.project} />}
          <span
            className={cn('min-w-0 truncate text-sm', !chat.starred && 'flex-1', chat.unread ? 'font-semibold' : 'font-medium')}
            dir="auto"
          >
            <Marked search={search} text={chat.title} />
          </span>
          {chat.starred && (
            <Star aria-label="Starred" className="mr-auto shrink-0 fill-current text-muted-foreground" role="img" size={12} />
          )}
          <span
            className={cn(
              'shrink-0 text-right text-xs text-muted-foreground tabular-nums group-hover/row:invisible group-has-focus-visible/row:invisible',
              isFiling && 'invisible',
            )}
          >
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
            <RowPeek chat={chat} line={line} search={search} />
          </span>
        )}
      </button>
      {isRenaming && <RowRename chat={chat} onEnd={() => handlers.current.onRenamed(chat)} />}
      {(isNear || isFiling) && !isRenaming && <RowControls {...props} isFiling={isFiling} onFiling={setFiling} />}
      {isNear && !isRenaming && density !== 'one' && (
        <span className={cn('absolute right-1.5 bottom-1.5', comesOver(isOpen))}>
          <ChatHolds chat={chat} tabIndex={isReached ? 0 : -1} />
        </span>
      )}
    </div>
  )
})

type RowControlsProps = ListedChatProps & { isFiling: boolean; onFiling: (isFiling: boolean) => void }

function RowControls({ canPopOut, chat, handlers, isFiling, isReached, onFiling }: RowControlsProps) {
  const client = useQueryClient()
  return (
    <div className={cn('pointer-events-none absolute top-1.25 right-1.5 flex *:pointer-events-auto', ON_HOVER, isFiling && 'opacity-100')}>
      {/* It may lie over the last letters of the name. Whoever goes there and clicks at once means the name. */}
      <span className="animate-[unpressed_300ms]">
        <TagControl chat={chat} onOpenChange={onFiling} open={isFiling} tabIndex={isReached ? 0 : -1} />
      </span>
      {listedActionsOf({ canPopOut, chat, client, handlers }).map((action) => (
        <RowControl action={action} key={action.id} tabIndex={isReached ? 0 : -1} />
      ))}
    </div>
  )
}

const RowRename = ({ chat, onEnd }: { chat: ChatListRow; onEnd: () => void }) => (
  <TitleField className="absolute top-1.5 right-1.5 left-3 h-5.5" rename={useChatRename(chat, { beginsOpen: true, onClose: onEnd })} />
)

export const ListHeading = ({ text }: { text: string }) => (
  <h3 className="flex h-full items-end truncate px-4.5 pb-1.25 text-xs font-medium text-muted-foreground">{text}</h3>
)
