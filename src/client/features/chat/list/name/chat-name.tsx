import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { ChevronDown } from 'lucide-react'
import type { ComponentProps } from 'react'
import { useChatRename } from '../../../../common/chats/rename-chat.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { late } from '../../../../kit/ui/late.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../../../kit/ui/dropdown-menu.tsx'
import { TitleField } from '../row/title-field.tsx'

const ChatMenu = late(async () => (await import('./chat-menu.tsx')).ChatMenu)

type Arrival = { className: string; onAnimationEnd: () => void }

/** A chat's title. Clicking it starts renaming. `arrival` animates a title that has just been found. */
const ChatTitleButton = ({ arrival, className, title, ...props }: ComponentProps<'button'> & { arrival?: Arrival; title: string }) => (
  <button type="button" {...props} className={cn('h-7 min-w-0 rounded-l-sm px-1.5 text-sm font-semibold hover:bg-accent', className)}>
    <span className={cn('block truncate', arrival?.className)} dir="auto" onAnimationEnd={arrival?.onAnimationEnd}>
      {title}
    </span>
  </button>
)

/** The caret after the title, which opens the chat's menu. It is the menu's trigger. */
const ChatMenuCaret = ({ className, ...props }: ComponentProps<'button'>) => (
  <button
    aria-label="Chat menu"
    type="button"
    {...props}
    className={cn(
      'grid h-7 w-6 shrink-0 place-items-center rounded-r-sm text-muted-foreground hover:bg-accent hover:text-foreground aria-expanded:bg-accent aria-expanded:text-foreground',
      className,
    )}
  >
    <ChevronDown size={14} />
  </button>
)

/** A chat's name at the top of its screen. Clicking it renames the chat, and the caret opens a menu with everything else. */
export function ChatName({ chat }: { chat: ChatListRow }) {
  const rename = useChatRename(chat)
  if (rename.value !== undefined)
    return <TitleField className="h-7 w-fit max-w-full min-w-[min(18rem,100%)] font-semibold" rename={rename} />
  return (
    <div className="flex min-w-0 items-center">
      <ChatTitleButton onClick={rename.start} title={chat.title} />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <ChatMenuCaret />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="start">
          <ChatMenu chat={chat} onRename={rename.start} />
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}
