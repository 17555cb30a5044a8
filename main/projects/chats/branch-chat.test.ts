/*
 * Builds a chat of four messages with an attachment, a tool's picture and a recorded file version,
 * then branches it twice and compares the branches with the original. The first branch starts at
 * the second message and shows what is carried over and what is left out, the second starts at the
 * last one. The steps share one workspace and depend on their order, since titles are numbered by
 * the branches made before. At the end, two branches that must fail are tried.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { unwrap } from '@tesselwick/shared/result.ts'
import { setChatProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { sessionOfChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { saveMark } from '@tesselwick/workspace/lib/chats/marks.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { chatDir, thisDevice, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { VERSIONS_FOLDER } from '../../file-versions/trim-versions.ts'
import { versionRecords } from '../../file-versions/version-records.ts'
import { branchChat } from './branch-chat.ts'

test('a branch continues from a reply with everything that was said and sent before it', async () => {
  await openWorkspace()
  // Passes a new object with a folder of its own, so the existing configuration object isn't
  // modified.
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { workspaceMachineDir: newFolder() }))
  const { chatId, sessionId } = await newChat()
  // Saves one message and returns its id. Its parts get ids of their own but share the message's
  // id and time.
  const say = async (role: SessionMessage['role'], ...parts: object[]) => {
    const [id, createdAt] = [StoreId.newMessageId(), new Date()]
    const held = parts.map((part) => ({ ...part, metadata: { createdAt, id: StoreId.newPartId(), messageId: id, sessionId } }))
    const message = { id, role, metadata: { createdAt, sessionId }, parts: held as SessionMessagePart[] }
    return unwrap(await ChatWrites.saveMessageWithParts(message, chatId)).id
  }
  const words = (text: string) => ({ type: 'text', text, state: 'done' })
  const files = [
    { agentPath: '/a', filename: 'tour.csv', filePath: './attachments/tour.csv', mimeType: 'text/csv', modifiedAt: 1, size: 3 },
  ]
  mkdirSync(path.join(chatDir(chatId), 'attachments'))
  writeFileSync(path.join(chatDir(chatId), 'attachments/tour.csv'), 'a,b')
  await say('user', words('Which coach?'), { type: 'data-attachments', data: { files } })
  const picture = { type: 'tool-read_file', toolCallId: 'a', state: 'output-available', input: {}, output: { base64Data: 'AAEC' } }
  const reply = await say('assistant', picture, words('The small one'))
  await say('user', words('And the hotel?'))
  // The version belongs to the last message, so only a branch made from there could take it along.
  const copy = path.join(workDir(chatId), VERSIONS_FOLDER, 'hotels.txt/v1.txt')
  const found = { copy, hash: 'a', hostPath: '/home/ann/hotels.txt', number: 1, path: 'hotels.txt', size: 1 }
  const changed = { type: 'data-fileVersions', data: { device: thisDevice(), files: [found], kind: 'original' } }
  const later = await say('assistant', words('By the lake'), changed)
  await saveMark(chatId, (row) => ({ ...row, title: 'Choir tour' }))
  await setChatProject(chatId, 'choir')
  // Marks the session as rolled over after the very reply from which the first branch starts. The
  // branch is expected to name the same id.
  unwrap(
    await ChatWrites.saveSession({ ...unwrap(await ChatReads.session({ chatId, sessionId })), rolledOverAfterMessageId: reply }, chatId),
  )

  const id = await branchChat({ chatId, messageId: reply })
  const of = { chatId: id, sessionId: sessionOfChat(id)! }
  expect(await ChatReads.session(of)).toMatchObject({ value: { project: 'choir', rolledOverAfterMessageId: reply, title: 'Choir tour 2' } })
  const transcript = unwrap(await ChatReads.transcript(of))
  // Lists each part by its text, or by its type if it has none. The question about the hotel and
  // its answer are gone, and a part that names the origin comes last.
  expect(transcript.flatMap(({ parts }) => parts.map((part) => ('text' in part ? part.text : part.type)))).toEqual([
    'Which coach?',
    'data-attachments',
    'tool-read_file',
    'The small one',
    'data-branchedFrom',
  ])
  expect(transcript.at(-1)?.parts[0]).toMatchObject({ data: { chat: chatId, title: 'Choir tour', work: workDir(chatId) } })
  expect(readFileSync(path.join(chatDir(id), 'attachments/tour.csv'), 'utf8')).toBe('a,b')
  // The picture was saved as base64 but is read back as the name of a blob. That file has to be in
  // the branch's own folder, or the branch would depend on the original chat.
  const { blob } = (transcript[1].parts[0] as unknown as { output: { blob: string } }).output
  expect(existsSync(path.join(chatDir(id), 'blobs', blob))).toBe(true)

  // The chat itself doesn't change, and another branch gets its own name.
  expect(unwrap(await ChatReads.messageIds({ chatId, sessionId }))).toHaveLength(4)
  const second = await branchChat({ chatId, messageId: later })
  // Only the chat whose agent changed a file can undo that.
  expect(await versionRecords(second)).toEqual([])
  // "Choir tour 2" is taken by the first branch, so the count goes on to 3.
  expect(await ChatReads.session({ chatId: second, sessionId: sessionOfChat(second)! })).toMatchObject({ value: { title: 'Choir tour 3' } })

  // If the chat can't be copied completely, nothing is left behind.
  const chats = readdirSync(path.dirname(chatDir(chatId)))
  // A folder now has the attachment's name, so copying it as a file fails with EISDIR partway
  // through the branch.
  rmSync(path.join(chatDir(chatId), 'attachments/tour.csv'))
  mkdirSync(path.join(chatDir(chatId), 'attachments/tour.csv'))
  await expect(branchChat({ chatId, messageId: later })).rejects.toMatchObject({ code: 'EISDIR' })
  // The same list of chat folders as before the attempt, so the unfinished branch was removed.
  expect(readdirSync(path.dirname(chatDir(chatId)))).toEqual(chats)
  // An id that was never saved stands in for a reply that has since been deleted.
  await expect(branchChat({ chatId, messageId: StoreId.newMessageId() })).rejects.toMatchObject({ message: 'The reply is no longer there' })
})
