import { useQueries, useQuery } from '@tanstack/react-query'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { liveOptions, rpcClient } from '../base/rpc/client.ts'
import { sharedQueryClient } from '../base/rpc/query-client.ts'

const { childTasks } = rpcClient.workspace.chats.live

/** The current tasks of a chat, latest activity first. All components share one stream, so use `select` for the part you need. */
export function childTasksOptions(chat: string | undefined) {
  const id = ChatIdSchema.safeParse(chat).data
  return liveOptions(childTasks)({ input: { id: id! }, enabled: id !== undefined })
}

/** A task of a chat. Null if the chat's list doesn't contain it, undefined while the list is being read. */
export function useChildTask(chat: string | undefined, sessionId: string): ListedTask | null | undefined {
  return useQuery({ ...childTasksOptions(chat), select: (tasks) => tasks.find(({ id }) => id === sessionId) ?? null }).data
}

export type TaskTitles = Readonly<Record<string, string>>
const titlesOf = (tasks: readonly ListedTask[]): TaskTitles => Object.fromEntries(tasks.map(({ id, title }) => [id, title]))
const joined = (answers: readonly { data?: TaskTitles }[]): TaskTitles => Object.assign({}, ...answers.map(({ data }) => data))

/** The titles of tasks, by their sessions. A component that uses this only renders again when a title changes. */
export function useTaskTitlesOf(tasks: readonly { chat: ChatId; task: SessionId }[]): TaskTitles {
  const chats = Array.from(new Set(tasks.map(({ chat }) => chat))).toSorted()
  return useQueries({ queries: chats.map((chat) => ({ ...childTasksOptions(chat), select: titlesOf })), combine: joined })
}

/** The task titles that the window has already read. */
export const knownTaskTitles = (): TaskTitles =>
  joined(
    sharedQueryClient.getQueriesData<ListedTask[]>({ queryKey: childTasks.key() }).map(([, tasks = []]) => ({ data: titlesOf(tasks) })),
  )
