/*
 * Tests that the sessions of chat folders are remembered between starts in the workspace database,
 * and that a folder is read again once its list of files has changed. The helper `start` plays one
 * start of the app: it hands on the folder stamps, loads the index and runs the delayed saving
 * that the next start relies on.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { closeWorkspaceDb } from '../database/workspace-db.ts'
import { StoreId, type SessionId } from '../ids/store-id.ts'
import { headerOf, linesOf, newFolder, session } from '../records/chat-records.fixture.ts'
import { logFileName } from '../records/format/record-file-names.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../workspace-config.ts'
import { loadChatIndex, readChatIndex } from './chat-index.ts'
import { folderStamp, handOnStamps } from './kept-sessions.ts'

afterEach(() => {
  vi.useRealTimers()
  closeWorkspaceDb()
})

test('a start only reads folders that have changed since the last one', async () => {
  const root = newFolder()
  const chatsDir = path.join(root, 'chats')
  setWorkspaceConfig({ chatsDir, workspaceDbFile: path.join(root, 'workspace.db') } as WorkspaceConfig)
  // In order of creation. A folder belongs to the oldest session in it, so adding `older` to a
  // folder with `newer` changes the answer.
  const [oldest, older, newer, newest] = Array.from({ length: 4 }, StoreId.newSessionId)
  const write = (chat: string, id: SessionId, says = id) => {
    mkdirSync(path.join(chatsDir, chat), { recursive: true })
    const header = headerOf(undefined, id)
    writeFileSync(path.join(chatsDir, chat, logFileName(id, header.device)), linesOf([session({ ...header, id: says })]))
  }
  const start = async (arrives = () => {}) => {
    // The folder has just changed, so it is read once more.
    vi.useFakeTimers({ now: Date.now() + 60_000, toFake: ['Date', 'setTimeout'] })
    // The stamps are taken before `arrives` runs, so they don't cover a file that it writes. None
    // is undefined, because the clock is already 60 seconds ahead and `folderStamp` only refuses
    // folders changed within the last 2.
    handOnStamps({ chatsDir, stamps: new Map(readdirSync(chatsDir).map((chat) => [chat, folderStamp(path.join(chatsDir, chat))!])) })
    arrives()
    await loadChatIndex()
    await vi.runAllTimersAsync()
    vi.useRealTimers()
    return Object.fromEntries(readChatIndex().chats)
  }
  for (const chat of ['same', 'synced', 'gone', 'back']) write(chat, newer)
  expect(await start()).toEqual({ same: newer, synced: newer, gone: newer, back: newer })

  // Overwriting the file in place shows that it isn't read again.
  const [log] = readdirSync(path.join(chatsDir, 'same'))
  writeFileSync(path.join(chatsDir, 'same', log), 'not a log any more')
  write('synced', older)
  for (const chat of ['gone', 'back']) rmSync(path.join(chatsDir, chat), { recursive: true })
  write('back', newest)
  expect(await start()).toEqual({ same: newer, synced: older, back: newest })
  expect(await start()).toEqual({ same: newer, synced: older, back: newest })

  // Folders that the upgrades have just seen are taken as they were then, and the next start notices what has arrived since.
  expect(await start(() => write('back', oldest))).toEqual({ same: newer, synced: older, back: newest })
  // The row kept for `back` has the stamp from before `oldest` was written. The folder's stamp is
  // now different, so it is read again.
  expect(await start()).toEqual({ same: newer, synced: older, back: oldest })
})
