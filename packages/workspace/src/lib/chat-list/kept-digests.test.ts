/*
 * Checks when a stored digest may stand in for reading a chat: only while the stamp of its files
 * is the one it was stored under. The chats' files are written before the workspace opens, so that
 * they count as unchanged by this process. `chatDigest` then reads them, and its result reaches
 * the database a little later, so the tests have to wait for it.
 */
import { appendFileSync, chmodSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { sessionOfChat } from '../chats/chat-index.ts'
import { openWorkspace } from '../chats/open-workspace.fixture.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import { messageOf } from '../records/write/records.fixture.ts'
import { setChatStarred } from './chat-changes.ts'
import { chatDigest } from './digest.ts'
import { chatById } from './listed-chats.ts'
import { keepAskedAt, keptDigest, newestKept, stampOfUnchanged } from './kept-digests.ts'
import { writeChats } from './written-chats.fixture.ts'

test('a chat’s stored summary only counts while nothing has been written in it, here or elsewhere', async () => {
  const rootDir = newFolder()
  const chatsDir = path.join(rootDir, 'chats')
  const [quiet, grown, starred] = writeChats(chatsDir, 3)
  await openWorkspace({ rootDir })
  const read = (chat: ChatId) => chatDigest(chat, sessionOfChat(chat)!)
  const kept = (chat: ChatId) => {
    const stamp = stampOfUnchanged(chat)
    return stamp && keptDigest(chat, stamp)
  }
  const digests = await Promise.all([quiet, grown, starred].map(read))
  // Digests are written 500 ms after the first one is handed over, so this has to poll.
  await vi.waitFor(() => expect([quiet, grown, starred].map(kept)).toEqual(digests))

  // This updates a row that exists and adds none, so it only works once the digest is stored.
  keepAskedAt(grown, Date.now())
  expect(newestKept(1)).toEqual([grown])

  const folder = path.join(chatsDir, grown)
  // Half a line, added behind the app's back as a sync service would. The file's size changes, and
  // with it the stamp.
  appendFileSync(path.join(folder, readdirSync(folder)[0]), '{"t":')
  await setChatStarred(starred, true)
  expect([quiet, grown, starred].map(kept)).toEqual([digests[0], undefined, undefined])
  expect((await read(starred))?.session.starredAt).toBeInstanceOf(Date)
})

test('a chat whose file was still being downloaded is read again once it is complete', async () => {
  const rootDir = newFolder()
  const [chat] = writeChats(path.join(rootDir, 'chats'), 1)
  const folder = path.join(rootDir, 'chats', chat)
  const file = path.join(folder, readdirSync(folder)[0])
  const whole = readFileSync(file)
  // Zeroes the last line but keeps the length and the final byte. In `a\nbc\n`, the search starts
  // at index 3 and finds the line break at 1, so bytes 2 and 3 are cleared.
  writeFileSync(file, Buffer.from(whole).fill(0, whole.lastIndexOf(10, -2) + 1, whole.length - 1))
  await openWorkspace({ rootDir })
  expect((await chatDigest(chat, sessionOfChat(chat)!))?.spoken).toBeUndefined()
  const stamp = stampOfUnchanged(chat)!
  await vi.waitFor(() => expect(keptDigest(chat, stamp)).toBeDefined())
  // The name and size are the same as before, so only the modification time can tell the two
  // states apart.
  writeFileSync(file, whole)
  expect(keptDigest(chat, stampOfUnchanged(chat)!)).toBeUndefined()
})

test('a chat whose only log can’t be read stays in the list, can be continued, and is whole again once the log can be read', async () => {
  const rootDir = newFolder()
  const [chat] = writeChats(path.join(rootDir, 'chats'), 1)
  const folder = path.join(rootDir, 'chats', chat)
  const file = path.join(folder, readdirSync(folder)[0])
  chmodSync(file, 0)
  const { records } = await openWorkspace({ rootDir })
  const sessionId = sessionOfChat(chat)!
  expect(await chatById(chat)).toMatchObject({ sessionId })
  expect((await chatById(chat))?.isBlank).toBeUndefined()
  // Longer than the 500 ms after which a digest would have been stored.
  await new Promise((resolve) => setTimeout(resolve, 700))
  // Changing permissions leaves size and modification time alone, so a digest stored now would
  // still match once the log can be read.
  expect(keptDigest(chat, stampOfUnchanged(chat)!)).toBeUndefined()

  await records.appendMessageWithParts(chat, messageOf(sessionId, ['Are you there?']))
  expect((await chatById(chat))?.lastAsk).toBe('Are you there?')
  chmodSync(file, 0o600)
  await records.catchUp(chat)
  const { messages } = (await records.read(chat)).chat.sessions[0]
  expect(messages.length).toBeGreaterThan(1)
  expect(messages.at(-1)?.parts).toMatchObject([{ text: 'Are you there?' }])
})
