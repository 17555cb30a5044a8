/*
 * Checks that an old path still leads to a project after the person has renamed its folder while
 * the agent works. The rename goes through `moving`, then `WriteFile` and `BashTool` both get
 * paths with the old name. At the end a new folder takes that name.
 */
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import { moving } from '../../base/files/moves.ts'
import { beginJournal, endJournal } from '../../shell/changes/journal.ts'
import { CHAT, createChatDisk, SESSION } from '../../shell/file-system/chat-disk.fixture.ts'
import { setBashWorkerFactory } from '../../shell/worker/remote-bash.ts'
import { startBashWorker } from '../../shell/worker/start-worker.ts'
import { callTool } from '../model-tools/call-tool.fixture.ts'
import { WriteFile } from '../model-tools/write-file.ts'
import { BashTool } from './bash-tool.ts'

setBashWorkerFactory(startBashWorker)

test('a project that the person renames while an agent works in it isn’t made a second time', async () => {
  const savePart = vi.spyOn(ChatWrites, 'savePart').mockImplementation(async (part) => ok(part))
  onTestFinished(() => savePart.mockRestore())
  const disk = createChatDisk()
  const [choir, singers] = ['Choir', 'Singers'].map((name) => disk.at('Tesselwick/Projects', name))
  disk.write(path.join(choir, 'a.txt'), 'a')
  beginJournal({ chatId: CHAT, sessionId: SESSION })
  onTestFinished(() => endJournal(SESSION))
  // `moving` gets the record of who moved what along with the step that does it; a bare
  // `renameSync` would tell it nothing.
  const rename = (from: string, to: string) => moving({ from, to, kind: 'moved', by: 'person' }, async () => renameSync(from, to))
  await rename(choir, singers)

  const write = (name: string) =>
    callTool(WriteFile, { filePath: `~/Tesselwick/Projects/Choir/${name}`, content: 'new', explanation: 'Writes it' })
  expect((await write('new/b.txt')).text).toContain('Projects/Singers/new/b.txt')
  const { output, text } = await callTool(BashTool, { command: 'cat ~/Tesselwick/Projects/Choir/a.txt', explanation: 'Reads it' })
  // The command names `Choir`, which is replaced by `Singers` before it runs, so `cat` succeeds
  // and the note about the new name follows its output.
  expect([output, text]).toEqual([expect.objectContaining({ exitCode: 0 }), expect.stringMatching(/^a\n?[^]*Projects\/Singers now/)])
  expect([existsSync(choir), disk.read(path.join(singers, 'new/b.txt'))]).toEqual([false, 'new'])

  // Once a folder has the old name again, the path means that folder, so `c.txt` must not go to
  // `Singers`.
  mkdirSync(choir)
  expect((await write('c.txt')).text).toContain('Projects/Choir/c.txt')
})
