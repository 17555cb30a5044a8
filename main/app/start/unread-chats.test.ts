/*
 * Publishes settled chats in an opened test workspace and reads the unread marks back from its
 * chat list.
 */
import { chatById } from '@tesselwick/workspace/lib/chat-list/listed-chats.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { expect, test, vi } from 'vitest'
import { publisher } from '../../base/publisher.ts'
import { startUnreadMarks } from './unread-chats.ts'

test('a chat that comes to rest is unread, unless the person is looking at it or stopped it', async () => {
  await openWorkspace()
  const [seen, stopped, away] = await Promise.all([newChat(), newChat(), newChat()])
  const stop = startUnreadMarks((id: ChatId) => id === seen.chatId)
  const settle = ({ chatId: id, sessionId }: typeof seen, by?: 'person') =>
    publisher.publish('chat.settled', { id, sessionId, ...(by && { by }) })
  settle(seen)
  settle(stopped, 'person')
  settle(away)
  // Ends only the subscription. The mark already set off for `away` still arrives, as the wait
  // below shows.
  stop()
  await vi.waitFor(async () => expect(await chatById(away.chatId)).toMatchObject({ unread: true, unreadByUser: false }))
  // Checked after that wait, because marks are written in the background and an immediate check
  // could pass too early.
  expect(await chatById(seen.chatId)).toMatchObject({ unread: false })
  expect(await chatById(stopped.chatId)).toMatchObject({ unread: false })
})
