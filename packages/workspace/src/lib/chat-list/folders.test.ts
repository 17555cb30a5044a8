/*
 * Exercises the list of folders that hold no chat, the titles of chats and the folders that a chat
 * wrote to, on real files. One workspace is opened for all the tests, and what one test leaves in
 * it is still there for the next. The first test compares the complete list of invalid folders, so
 * an odd folder put into `chatsDir` before it would show up there.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import type { Place } from '../files/held-folder.ts'
import { ChatWrites } from '../chats/chat-writes.ts'
import { newChat, openWorkspace } from '../chats/open-workspace.fixture.ts'
import { newDeviceId } from '../ids/device-id.ts'
import { StoreId } from '../ids/store-id.ts'
import { newFolder } from '../records/chat-records.fixture.ts'
import { logFileName } from '../records/format/record-file-names.ts'
import type { ChatRecords } from '../records/write/chat-records.ts'
import { messageOf, metadataOf } from '../records/write/records.fixture.ts'
import type { SessionMessagePart } from '../session-message/part.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../workspace-config.ts'
import { renameChat } from './chat-changes.ts'
import { listInvalidChatFolders, trashInvalidChatFolder } from './invalid-folders.ts'
import { chatTitles } from './window-reads/chat-titles.ts'
import { foldersChatWrote } from './window-reads/written-folders.ts'

let chatsDir: string
let records: ChatRecords
beforeAll(async () => {
  ;({ chatsDir, records } = await openWorkspace())
  setWorkspaceConfig({ ...getWorkspaceConfig(), workFoldersDir: newFolder() })
})

test('only folders in which nothing of a chat can be found can be deleted', async () => {
  const { chatId } = await newChat()
  mkdirSync(path.join(chatsDir, 'Not a chat'))
  mkdirSync(path.join(chatsDir, 'empty'))
  // `problemOf` skips a name with a leading dot before it reads the folder, so this one stays
  // unlisted however old it gets.
  mkdirSync(path.join(chatsDir, '.adopting-task'))
  for (const damaged of ['damaged', 'Damaged (conflicted copy)']) {
    mkdirSync(path.join(chatsDir, damaged))
    // The content is no log, but `isOfChat` goes by the file's name alone, so neither folder may
    // be offered for deletion.
    writeFileSync(path.join(chatsDir, damaged, logFileName(StoreId.newSessionId(), newDeviceId())), 'x')
  }
  const arriving = path.join(chatsDir, 'arriving')
  mkdirSync(arriving)
  // A device's id anywhere in a file's name is enough for `isOfChat`, so a download that has only
  // begun protects its folder too.
  writeFileSync(path.join(arriving, `.syncthing.${logFileName(StoreId.newSessionId(), newDeviceId())}.tmp`), '')
  mkdirSync(path.join(getWorkspaceConfig().workFoldersDir, 'empty'))
  // A sync service may still bring the files of a new folder.
  expect(await listInvalidChatFolders()).toEqual([])
  // Only `Date` is faked, so that timers go on as usual. The folders were made moments ago, and 25
  // hours is past the 24 in which files may still arrive.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 25 * 60 * 60_000 })
  onTestFinished(() => void vi.useRealTimers())
  expect((await listInvalidChatFolders()).map(({ name }) => name).toSorted()).toEqual(['Not a chat', 'empty'])
  const trashed: string[] = []
  const trashItem = async ({ at, real }: Place) => {
    trashed.push(path.relative(path.dirname(chatsDir), real))
    // Really deletes the folder, which is why the same name is refused further down.
    rmSync(at, { recursive: true })
  }
  expect((await trashInvalidChatFolder('empty', { trashItem })).ok).toBe(true)
  // One name, two things: first the work folder, then the folder among the chats.
  expect(trashed).toHaveLength(2)
  // A name has to equal one in a freshly made list, so `../chats` is refused before it becomes
  // part of a path.
  for (const name of [chatId, 'empty', '../chats', '']) {
    expect(await trashInvalidChatFolder(name, { trashItem })).toMatchObject({ ok: false, error: { type: 'workspace-parse-error' } })
  }
})

test('a chat without a title is named by its first message, and a deleted one has no name', async () => {
  const [{ chatId }, asked] = [await newChat(), await newChat()]
  await renameChat(chatId, 'Launch')
  await ChatWrites.saveMessageWithParts(messageOf(asked.sessionId, ['How much?']), asked.chatId)
  const gone = '2026-07-03-gone-abc123'
  expect(await chatTitles([chatId, null, '../x', asked.chatId, gone])).toEqual({
    [chatId]: 'Launch',
    '../x': null,
    [asked.chatId]: 'How much?',
    [gone]: null,
  })
})

test('a chat lists the folders of the files that it wrote and that still exist', async () => {
  const base = newFolder()
  const write = (name: string) => {
    const file = path.join(base, name)
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, '')
    return file
  }
  const { chatId, sessionId } = await newChat()
  const id = StoreId.newMessageId()
  // These give two folders: `deep/er/b.md` adds none beside `Files/Trip`, and `.hidden` is left
  // out.
  const files = ['top.md', 'Files/Trip/a.md', 'Files/Trip/deep/er/b.md', '.hidden/c.md'].map(write)
  // `Gone/d.md` is recorded as written but never created, so its folder must be missing from the
  // result.
  const touched = [...files, path.join(base, 'Gone/d.md')].map((file) => ({ path: file, change: 'created', via: 'disk' }))
  const data = { step: StoreId.newPartId(), settled: true, apps: [], counts: [], hosts: [], files: touched }
  const facts = { type: 'data-stepFacts', data, metadata: metadataOf(sessionId, id) } as SessionMessagePart
  await records.appendMessageWithParts(chatId, { id, role: 'assistant', metadata: { createdAt: new Date(), sessionId }, parts: [facts] })
  // The same base is given twice, yet each folder may be listed only once.
  const wrote = await foldersChatWrote(chatId, { bases: [base, base], hostPathOf: (given) => given })
  expect(wrote).toEqual([base, path.join(base, 'Files/Trip')])
  expect(await foldersChatWrote('../x', { bases: [base], hostPathOf: (given) => given })).toEqual([])
})
