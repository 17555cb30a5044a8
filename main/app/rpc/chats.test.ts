/*
 * Calls the chat procedures directly, with no window or port between, and checks the Markdown and
 * hand-off texts they return. Each test opens a workspace first, because the new chat is made in
 * it, and then renames the chat so that the title contains a slash. File names must replace it,
 * while the texts keep the title as typed.
 */
import { call } from '@orpc/server'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { messageOf } from '@tesselwick/workspace/lib/records/write/records.fixture.ts'
import { expect, test } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { chats } from './chats.ts'

/**
 * The handlers called here don't read their context, so an empty one is enough. `agentStatus`, for
 * example, would need its `workspaceRef`.
 */
const options = { context: {} as ProcedureContext }

test('an exported chat has its title as file name, even if that has to be changed for the disk', async () => {
  await openWorkspace()
  const { chatId: id } = await newChat()
  await call(chats.rename, { id, title: 'Plan A/B: the launch' }, options)
  const { fileName, markdown } = await call(chats.markdown, { id }, options)
  // `markdownNameOf` turns the slash into a hyphen, and `sanitizeFilename` then does the same to
  // the colon.
  expect(fileName).toBe('Plan A-B- the launch.md')
  expect(markdown).toContain(`tesselwick://chat/${id}`)
  expect(await call(chats.handOff, { id }, options)).toMatch(/^This is a chat[^]*\nChat: Plan A\/B: the launch\n[^]*\nIts records: \//)
  expect(await call(chats.handOff, { forDeveloper: true, id }, options)).toMatch(
    new RegExp(
      `^Chat: Plan A/B: the launch\\nChat ID: ${id}\\n[^]*\\nMain thread: ses_[^]*\\nApp: 2\\.0\\.0, chat started on 2\\.0\\.0\\nComputer: .`,
    ),
  )
  // The longer ID must still pass `ChatIdSchema`, or the call would fail on its input before the
  // lookup.
  const gone = { id: `${id}x` as typeof id }
  await expect(call(chats.markdown, gone, options)).rejects.toMatchObject({ code: 'NOT_FOUND' })
})

test('the full record of a chat holds its own session, and that of a task only what is the task’s', async () => {
  await openWorkspace()
  const { chatId: id, sessionId: own } = await newChat()
  await call(chats.rename, { id, title: 'Plan A/B' }, options)
  const asked = messageOf(own, ['Book the hall'])
  await ChatWrites.saveMessageWithParts(asked, id)
  const task = StoreId.newSessionId()
  const now = new Date()
  // The task's session is saved under the same chat ID, so only the session ID keeps the two
  // records apart.
  const row = { id: task, createdAt: now, updatedAt: now, title: 'Call the hall', parentId: own, forkedAtMessageId: asked.id }
  await ChatWrites.saveSession(row, id)
  await ChatWrites.saveMessageWithParts(messageOf(task, ['Ask for May']), id)

  const ofChat = await call(chats.fullRecord, { id }, options)
  expect(ofChat.fileName).toBe('Plan A-B (full record).md')
  expect(ofChat.markdown).toMatch(/^---\n[^]*\n# Plan A\/B\n[^]*Book the hall/)
  expect(ofChat.markdown).not.toContain('Ask for May')
  const ofTask = await call(chats.fullRecord, { id, sessionId: task }, options)
  expect(ofTask.fileName).toBe('Call the hall (full record).md')
  expect(ofTask.markdown).toContain('Ask for May')
  expect(ofTask.markdown).not.toContain('Book the hall')
})
