/*
 * Shows a chat's tasks as rows that link to their pages, or a placeholder when the chat has none.
 * One query supplies the rows, the description of the tab's content for `useTabSurface`, and the
 * decision whether a stop button appears. The list reads the clock once and hands the same `now`
 * to each row, so the relative times in it are measured from one moment.
 */
import { useQuery } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { ListTree } from 'lucide-react'
import { taskHref } from '../../../../shared/screen-routes.ts'
import { formatRelativeTime } from '../../../kit/tools/relative-time.ts'
import { taskCardFacts } from '../transcript/task-facts.ts'
import { taskLine, WorkingDots } from '../transcript/turn/task-card-row.tsx'
import { TaskMark } from '../transcript/turn/task-mark.tsx'
import { useTabSurface } from '../../../common/tabs/tab-surface.ts'
import { useNow } from '../../../kit/hooks/use-now.ts'
import { describeTask } from './describe-task.ts'
import { StopTasks } from './stop-tasks.tsx'
import { childTasksOptions } from '../../../common/chats/tasks-query.ts'

/** All tasks that a chat's agent has started, with links to them. */
export function TaskList({ chat }: { chat: ChatId }) {
  const { history } = useRouter()
  const { data: tasks } = useQuery(childTasksOptions(chat))
  const now = useNow().getTime()
  // Stays above the early returns, because React needs the same hooks in the same order on every
  // render. It passes null while there is no data, which keeps "not loaded" apart from a loaded
  // list of length 0.
  useTabSurface('view', tasks ? { screen: 'tasks', tasks: tasks.map(describeTask) } : null)
  // Missing data draws nothing, so the placeholder below cannot flash up before the answer is
  // there. Only a loaded, empty array reaches it.
  if (!tasks) return null
  if (!tasks.length)
    return (
      <div className="grid size-full place-items-center p-6">
        <div className="grid justify-items-center gap-3 text-base text-muted-foreground">
          <span className="grid size-11 place-items-center rounded-xl bg-card inset-ring inset-ring-border shadow-md-soft">
            <ListTree absoluteStrokeWidth aria-hidden size={20} strokeWidth={1.5} />
          </span>
          No tasks yet.
        </div>
      </div>
    )
  // One stoppable task is enough to show the button. Its key is the number of tasks, so going from
  // 2 to 3 mounts a new `StopTasks` without the state of the earlier click.
  return (
    <div className="mx-auto w-[min(var(--transcript-column),100%)] px-2 py-3">
      {tasks.some(({ stoppable }) => stoppable) && (
        <div className="flex justify-end px-3 pb-1">
          {/* Tasks that are added after a click can be stopped, too. */}
          <StopTasks chatId={chat} key={tasks.length} />
        </div>
      )}
      <ul aria-label="Tasks" className="grid grid-cols-1 gap-0.5">
        {tasks.map((task) => (
          <li key={task.id}>
            <TaskRow now={now} onOpen={() => history.push(taskHref(task.id, chat))} task={task} />
          </li>
        ))}
      </ul>
    </div>
  )
}

function TaskRow({ now, onOpen, task }: { now: number; onOpen: () => void; task: ListedTask }) {
  // The facts are computed from the start of the task's last slice. A task without slices passes
  // undefined here.
  const facts = taskCardFacts(task, task.slices.at(-1)?.from)
  return (
    <button
      className="flex w-full min-w-0 items-start gap-2.5 rounded-md px-3 py-2.5 text-left select-none hover:bg-accent"
      onClick={onOpen}
      type="button"
    >
      <TaskMark facts={facts} />
      <span className="min-w-0 flex-1">
        <span className="block truncate text-sm font-medium" dir="auto">
          {task.title}
        </span>
        <span className="flex min-w-0 items-center text-xs text-muted-foreground">
          <span className="truncate">{taskLine(facts)}</span>
          {task.working && <WorkingDots />}
        </span>
      </span>
      <span className="shrink-0 self-center text-xs text-muted-foreground tabular-nums">{formatRelativeTime(task.updatedAt, now)}</span>
    </button>
  )
}
