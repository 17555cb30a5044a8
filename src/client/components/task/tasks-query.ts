import { useQueries, useQuery } from '@tanstack/react-query'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ListedTask } from '@tesselwick/workspace/lib/transcript/listed-task.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { sharedQueryClient } from '../../rpc/query-client.ts'

const { childTasks } = rpcClient.workspace.chats.live

/** A chat's tasks as they stand, the newest activity first. One stream serves all that is drawn of them; select what you need. */
export function childTasksOptions(chat: string | undefined) {
  const id = ChatIdSchema.safeParse(chat).data
  return liveOptions(childTasks)({ input: { id: id! }, enabled: id !== undefined })
}

/** One task of a chat; null for one that its list does not have, nothing while that is read. */
export function useChildTask(chat: string | undefined, sessionId: string): ListedTask | null | undefined {
  return useQuery({ ...childTasksOptions(chat), select: (tasks) => tasks.find(({ id }) => id === sessionId) ?? null }).data
}

export type TaskTitles = Readonly<Record<string, string>>
const titlesOf = (tasks: readonly ListedTask[]): TaskTitles => Object.fromEntries(tasks.map(({ id, title }) => [id, title]))
const joined = (answers: readonly { data?: TaskTitles }[]): TaskTitles => Object.assign({}, ...answers.map(({ data }) => data))

/** What tasks are called, by their sessions. Whoever names a task by it is drawn again for a new title, and for nothing else of the task. */
export function useTaskTitlesOf(tasks: readonly { chat: ChatId; task: SessionId }[]): TaskTitles {
  const chats = Array.from(new Set(tasks.map(({ chat }) => chat))).toSorted()
  return useQueries({ queries: chats.map((chat) => ({ ...childTasksOptions(chat), select: titlesOf })), combine: joined })
}

/** The titles that the window has read so far. */
export const knownTaskTitles = (): TaskTitles =>
  joined(
    sharedQueryClient.getQueriesData<ListedTask[]>({ queryKey: childTasks.key() }).map(([, tasks = []]) => ({ data: titlesOf(tasks) })),
  )
