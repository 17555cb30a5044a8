/*
 * Defines the screens of a single task and of a chat's tasks, and builds their addresses. Both
 * take the chat from the `chat` parameter, but only the second needs it. Their paths differ in
 * length, so an address can't match both.
 */
import { HOSTS } from '@tesselwick/shared/app-links.ts'
import { ChatIdSchema, type ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { pathOf, withSearch } from './address.ts'
import { screenKind } from './screen-kind.ts'

export const task = screenKind({
  path: '/tasks/$sessionId',
  read({ parameters, search }): { kind: 'task'; task: SessionId; chat?: ChatId } | { kind: 'unknown' } {
    const session = StoreId.SessionSchema.safeParse(parameters.sessionId)
    const owner = ChatIdSchema.safeParse(search.get('chat'))
    // An invalid or absent chat is left out and the task still shown, but an invalid session id
    // makes the screen unknown.
    return session.success ? { kind: 'task', task: session.data, ...(owner.success ? { chat: owner.data } : {}) } : { kind: 'unknown' }
  },
  // The chat isn't part of the identity: the same task opened with and without `chat` is one tab.
  identityOf: ({ parameters }) => `task:${parameters.sessionId}`,
  besideChats: true,
})

/** All tasks of a chat. */
export const tasks = screenKind({
  path: HOSTS.task.prefix,
  read({ search }): { kind: 'tasks'; chat: ChatId } | { kind: 'unknown' } {
    const owner = ChatIdSchema.safeParse(search.get('chat'))
    return owner.success ? { kind: 'tasks', chat: owner.data } : { kind: 'unknown' }
  },
  identityOf: ({ search }) => `tasks:${search.get('chat') ?? ''}`,
  identifying: ['chat'],
  besideChats: true,
})

/**
 * Without a chat, `withSearch` adds no parameter at all.
 */
export const taskHref = (sessionId: string, chat?: string) => withSearch(pathOf(task.path, { sessionId }), { chat })
export const tasksHref = (chat: string) => withSearch(tasks.path, { chat })
