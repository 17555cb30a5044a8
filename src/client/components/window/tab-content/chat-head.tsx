import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { chatListOptions } from '../../../lib/chat-list/chat-list-options.ts'
import { late } from '../../late.tsx'
import { ChatTabsToggle } from '../chat-columns/chat-tabs.tsx'
import { ChatName } from '../chat-list/name/chat-name.tsx'
import { PopOutChat, PopOutNewChat } from '../compose-windows/late-compose.ts'
import { useDraftOfTab } from '../new-chat/draft-of-tab.ts'
import { ChatProject } from '../projects/late-projects.ts'
import { WrittenFolders } from './written-folders.tsx'

const TaskBackgroundProcesses = late(async () => (await import('../../task/task-background-processes.tsx')).TaskBackgroundProcesses)

/** The bar over a chat: its name, and the ways to what belongs to it. */
export function ChatHead({ chat, group }: { chat?: ChatId; group?: string }) {
  const beginDraft = useDraftOfTab()
  return (
    <header className="@container/head flex h-(--bar-height) flex-none items-center gap-0.5 pr-2 pl-2.5 select-none">
      {chat === undefined ? <span className="flex-1" /> : <HeadOfChat chat={chat} />}
      {chat === undefined ? <PopOutNewChat /> : <PopOutChat chat={chat} />}
      <ChatTabsToggle group={group ?? beginDraft} />
    </header>
  )
}

function HeadOfChat({ chat }: { chat: ChatId }) {
  const { data: row } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chat) })
  return (
    <>
      <div className="group/head @container flex min-w-0 flex-1 items-center gap-1.5">
        {row && <ChatName chat={row} key={chat} />}
        {row && <ChatProject chat={row} />}
      </div>
      <TaskBackgroundProcesses chatId={chat} />
      <WrittenFolders chat={chat} />
    </>
  )
}
