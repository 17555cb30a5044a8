/*
 * Tests reading, writing and describing chats against a workspace on the disk. Before each test, a
 * new workspace gets one chat with one session. Tests write through `ChatWrites` and then check
 * what `ChatReads` and the functions for titles, roles and activity make of it. Tasks are further
 * sessions in the same chat, with that first session as their parent.
 */
import { existsSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import type { ChatId } from '../ids/folder-name.ts'
import { StoreId, type SessionId } from '../ids/store-id.ts'
import { call, idsOf, messageOf, metadataOf, words } from '../records/write/records.fixture.ts'
import { UNTITLED_CHAT_TITLE } from '../records/write/session-row.ts'
import { chatActivity, getChatAgentStatus } from './activity.ts'
import { chatAgents } from './chat-agents.ts'
import { chatModelURI, chatSessions, chatTitle, sessionRole } from './chat-info.ts'
import { ChatReads } from './chat-reads.ts'
import { ChatWrites } from './chat-writes.ts'
import { newChat, openWorkspace } from './open-workspace.fixture.ts'
import { generateSessionTitle, isUntitledChatSessionTitle } from './session-titles.ts'

let workspace: Awaited<ReturnType<typeof openWorkspace>>
let chatId: ChatId
let sessionId: SessionId
beforeEach(async () => {
  workspace = await openWorkspace()
  ;({ chatId, sessionId } = await newChat())
})

async function newTask(title: string, updatedAt = new Date()) {
  const id = StoreId.newSessionId()
  await ChatWrites.saveSession({ id, createdAt: updatedAt, updatedAt, title, parentId: sessionId }, chatId)
  return id
}

test('a write can be read at once, and an unfinished part is never on the disk', async () => {
  const message = messageOf(sessionId, ['Go'])
  const reply = { ...messageOf(sessionId, [], 'assistant'), parts: [] }
  // Because it is still streaming, this part stays in memory, and a read with `live: false` shows
  // the reply without it.
  const part = words(metadataOf(sessionId, reply.id), 'Wor', 'streaming')
  // The test doesn't wait for any of these.
  const written = [
    ChatWrites.saveMessageWithParts(message, chatId),
    ChatWrites.saveMessage(reply, chatId),
    ChatWrites.savePart(part, chatId),
  ]
  const texts = async (live: boolean) => {
    const read = await ChatReads.transcript({ chatId, sessionId, live })
    return read.ok && read.value.map(({ parts }) => parts.map((each) => ('text' in each ? each.text : each.type)))
  }
  expect(await texts(true)).toEqual([['Go'], ['Wor']])
  expect(await texts(false)).toEqual([['Go'], []])
  expect((await Promise.all(written)).every(({ ok }) => ok)).toBe(true)

  // Only the text is replaced, so the part is still streaming. Cutting off the turn below is what
  // writes it, and then reads without live parts show it too.
  expect(await ChatWrites.updatePart({ chatId, ...idsOf(part) }, (now) => ({ ...now, text: 'Words' }) as typeof part)).toMatchObject({
    ok: true,
    value: { text: 'Words' },
  })
  await ChatWrites.cutOffTurn(chatId, sessionId)
  expect(await texts(false)).toEqual([['Go'], ['Words']])
  expect(await ChatReads.messageIds({ chatId, sessionId })).toEqual({ ok: true, value: [message.id, reply.id] })
})

test('failures are returned, and a missing session is read as empty', async () => {
  // The chat exists, but the session doesn't. Asking for the session itself is an error, while its
  // history and its asks are simply empty. A message for it is refused, because a session has to
  // be saved before its messages.
  const nobody = { chatId, sessionId: StoreId.newSessionId() }
  expect(await ChatReads.session(nobody)).toMatchObject({ ok: false, error: { type: 'workspace-not-found-error' } })
  expect(await ChatReads.modelHistory(nobody)).toEqual({ ok: true, value: [] })
  expect(await ChatReads.asks(nobody)).toEqual({ ok: true, value: { answers: [], asks: [] } })
  const written = await ChatWrites.saveMessageWithParts(messageOf(nobody.sessionId, ['Lost']), chatId)
  expect(written).toMatchObject({ ok: false, error: { type: 'workspace-storage-error' } })
})

test.each(['../outside', 'Upper-Case', '', '-rf', 'a/b', 'a\0b'])('the id %j, typed by an agent, never reaches the disk', async (typed) => {
  // The cast lets an unchecked id through the type system, so the functions have to turn it down
  // at run time.
  const id = typed as ChatId
  const row = { id: sessionId, createdAt: new Date(), updatedAt: new Date(), title: 'Out' }
  expect(await ChatWrites.saveSession(row, id)).toMatchObject({ ok: false, error: { type: 'workspace-not-found-error' } })
  expect(await ChatReads.history({ chatId: id, sessionId })).toMatchObject({ ok: false })
  // The chats folder still has just the one chat from the setup. The next line looks beside it,
  // where `../outside` would lead.
  expect(readdirSync(workspace.chatsDir)).toEqual([chatId])
  expect(existsSync(path.join(workspace.chatsDir, '..', 'outside'))).toBe(false)
})

test('a session without a name gets one that is unique in the chat', async () => {
  // The chat's first session still has the bare placeholder as its title, so the first free number
  // is 2. Once that session gets a real title, the bare placeholder is free again and is chosen,
  // although 2 is still taken.
  expect(await generateSessionTitle(chatId)).toBe(`${UNTITLED_CHAT_TITLE} 2`)
  await newTask(`${UNTITLED_CHAT_TITLE} 2`)
  expect(await generateSessionTitle(chatId)).toBe(`${UNTITLED_CHAT_TITLE} 3`)
  await ChatWrites.setting(chatId, sessionId, { field: 'title', value: { text: 'The launch', auto: false } })
  expect(await generateSessionTitle(chatId)).toBe(UNTITLED_CHAT_TITLE)
  // A number after the placeholder still counts as untitled, but other words don't.
  expect([UNTITLED_CHAT_TITLE, `${UNTITLED_CHAT_TITLE} 12`, `${UNTITLED_CHAT_TITLE} about cats`].map(isUntitledChatSessionTitle)).toEqual([
    true,
    true,
    false,
  ])
})

test('a chat has its title once there is one, its model and the role of each session', async () => {
  // The session exists but is still untitled, and the placeholder isn't given out as the chat's
  // title.
  expect(await chatTitle(chatId)).toBeUndefined()
  const task = await newTask('Look it up')
  await ChatWrites.setting(chatId, sessionId, { field: 'title', value: { text: 'The launch', auto: true } })
  await ChatWrites.setting(chatId, sessionId, { field: 'model', value: 'a/model' })
  expect(await chatTitle(chatId)).toBe('The launch')
  expect(await chatModelURI(chatId)).toBe('a/model')
  expect((await chatSessions(chatId)).map(({ id }) => id)).toEqual([sessionId, task])
  expect(await Promise.all([sessionId, task, StoreId.newSessionId()].map((id) => sessionRole(chatId, id)))).toEqual([
    'chat',
    'task',
    undefined,
  ])
})

test('working tasks are listed with what each is doing, the most recently active first', async () => {
  const [idle, first, second] = [await newTask('Idle'), await newTask('First'), await newTask('Second')]
  const reply = { ...messageOf(first, [], 'assistant'), parts: [] }
  // This reply makes `first` more recently active than `second`, which was created after it.
  await ChatWrites.saveMessage(reply, chatId)
  const streaming = call(metadataOf(first, reply.id), { state: 'input-streaming', input: { activity: 'Reading', command: 'l' } })
  await ChatWrites.savePart(streaming, chatId)
  // `isWorking` also says yes for the chat's own session, but only tasks are listed. `second` is
  // working without a part in progress, so its entry has no step.
  const takeBack = chatAgents.from({ ...chatAgents(), isWorking: (_, session) => session !== idle }).give()
  expect(await chatActivity(chatId)).toEqual({
    running: [
      expect.objectContaining({ sessionId: first, title: 'First', step: 'Reading', chat: sessionId }),
      expect.not.objectContaining({ step: expect.anything() }),
    ],
  })
  // Takes back the replaced `isWorking`, after which no task counts as working.
  takeBack()
  expect(await chatActivity(chatId)).toEqual({ running: [] })
  const workspaceRef = { sessionsOf: () => [{ sessionId: second, tags: ['alive'] }] }
  expect(getChatAgentStatus({ id: chatId, workspaceRef })).toEqual({ chatId, sessionActors: [{ sessionId: second, tags: ['alive'] }] })
})
