import { appendFileSync, readdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { sessionOfChat } from '../chats/chat-index.ts'
import { openWorkspace } from '../chats/open-workspace.fixture.ts'
import type { ChatId } from '../ids/folder-name.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import { setChatStarred } from './chat-changes.ts'
import { chatDigest } from './digest.ts'
import { keptDigest, stampOfUnchanged } from './kept-digests.ts'
import { writeChats } from './written-chats.fixture.ts'

test('what is kept of a chat counts only while nothing was written in it, here or elsewhere', async () => {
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
  await vi.waitFor(() => expect([quiet, grown, starred].map(kept)).toEqual(digests), 3_000)

  const folder = path.join(chatsDir, grown)
  appendFileSync(path.join(folder, readdirSync(folder)[0]), '{"t":')
  await setChatStarred(starred, true)
  expect([quiet, grown, starred].map(kept)).toEqual([digests[0], undefined, undefined])
  expect((await read(starred))?.session.starredAt).toBeInstanceOf(Date)
})
