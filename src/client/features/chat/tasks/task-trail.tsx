/*
 * Draws a trail of two parts, the chat and then the task. The chat's title comes from the chat
 * list, while the task's title is handed in. A click on the first part goes through
 * `useCrumbClicks` to `onVisit` with the address of the chat's tasks.
 */
import { useQuery } from '@tanstack/react-query'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { ListTree } from 'lucide-react'
import { tasksHref } from '../../../../shared/screen-routes.ts'
import { chatListOptions } from '../../../common/chats/chat-list-options.ts'
import { PathSeparator } from '../../../common/files/trail/path-separator.tsx'
import { FoldingTrail } from '../../../common/tabs/folding-trail/folding-trail.tsx'
import { useCrumbClicks } from '../../../common/tabs/folding-trail/use-crumb-clicks.ts'

type TaskTrailProps = { chat: ChatId; onVisit: (href: string) => void; title: string }

/** The trail of a task's page, with its chat first. The chat's name leads to all of its tasks. */
export function TaskTrail({ chat, onVisit, title }: TaskTrailProps) {
  const clicksOf = useCrumbClicks(onVisit)
  // The title is undefined until the list has loaded or if the chat is not in it. The label then
  // reads "Chat", as it does for an empty title.
  const { data: owner } = useQuery({ ...chatListOptions, select: (rows) => rows.find(({ id }) => id === chat)?.title })
  // The callbacks test `index` for truth: 0 is the chat, which gets the button and the softer
  // colour, and 1 is the task, which is plain text because its page is already open.
  return (
    <FoldingTrail
      className="text-sm"
      cutsAtEnd={() => true}
      foldMark={<ListTree absoluteStrokeWidth size={14} strokeWidth={1.5} />}
      labelClassName={(index) => (index ? 'px-1 font-medium' : 'px-1 text-soft-foreground')}
      labels={[owner || 'Chat', title]}
      separator={<PathSeparator className="mx-0.5" />}
      trail={chat}
      wrapPart={(content, index) =>
        index ? (
          <span className="flex py-0.5">{content}</span>
        ) : (
          <button className="flex rounded-sm py-0.5 hover:bg-accent" type="button" {...clicksOf(tasksHref(chat))}>
            {content}
          </button>
        )
      }
    />
  )
}
