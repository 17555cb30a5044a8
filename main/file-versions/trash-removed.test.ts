/*
 * Runs real shell commands as turns of a scripted provider and checks where removed files go and
 * whether Undo brings them back. Setup opens a folder to the chat, points the trash at a directory
 * under the test's root and hands the shell the services that keep originals and trash what was
 * removed. Each turn then yields the offer for its reply and a function that undoes it, so a test
 * can look at the disk before and after.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { moveToLinuxTrash } from '../../packages/desktop/src/system/linux-trash.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider, type Provider } from '../../tests/provider/start-provider.ts'
import { keepOriginal, trashRemoved } from '../agent-tools/bash-call/bash-services.ts'
import { BashTool } from '../agent-tools/bash-call/bash-tool.ts'
import { callTool } from '../agent-tools/model-tools/call-tool.fixture.ts'
import { openTurns } from '../agent/session/turns.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { addGrant } from '../permissions/grants/chat-grants.ts'
import { setBashWorkerFactory } from '../shell/worker/remote-bash.ts'
import { startBashWorker } from '../shell/worker/start-worker.ts'
import { fileVersionsOfTurns, keepOriginalOf } from './of-turns.ts'
import { trashRemovedBy } from './trash-removed.ts'
import { undoableReplies, undoReplyFiles } from './undo/undo-replies.ts'
import { giveVersionPaths } from './version-paths.fixture.ts'

setBashWorkerFactory(startBashWorker)

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let folder: string
let trash: string

beforeEach(async () => {
  giveVersionPaths(folder)
  // It reads `turns` only when a command runs, which is after the assignment below.
  const run = async (command: string) => ok({ done: await callTool(BashTool, { command, explanation: 'Tries it' }, turns) })
  turns = await openTurns(await startProvider(), {
    tools: { sh: { readOnly: false, execute: ({ input }) => run((input as { name: string }).name) } },
    stages: { hooks: [fileVersionsOfTurns] },
  })
  folder = path.join(turns.root, 'person')
  const dataHome = path.join(turns.root, 'data')
  trash = path.join(dataHome, 'Trash')
  // The variable and the `dataHome` passed to the mover have to name the same place, or the test
  // would look into a different trash than the one being filled.
  vi.stubEnv('XDG_DATA_HOME', dataHome)
  const trashItem = async (item: string) => void (await moveToLinuxTrash(item, { dataHome, userId: process.getuid?.() ?? 0 }))
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem, tempFolders: [], nativeSandbox: true }))
  mkdirSync(folder)
  await addGrant(turns.chatId, { path: folder, source: 'card' })
  // `give()` takes effect at once, and what it returns runs when the test has finished.
  for (const given of [keepOriginal.from(keepOriginalOf), trashRemoved.from(trashRemovedBy)]) onTestFinished(given.give())
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await turns.close()
})

/** Runs one turn with a call for each command, and returns what Undo offers for the reply. */
async function turn(...commands: string[]) {
  // Each command is a call of its own and starts with `cd`, so relative names resolve in the
  // opened folder.
  const calls = commands.map((command) => ({ parts: [{ tool: 'sh', input: { name: `cd '${folder}' && ${command}` } }] }))
  turns.provider.answer(...calls, 'Done.')
  await turns.say('Do it')
  await turns.rest()
  const messageId = (await turns.transcript()).findLast(({ role }) => role === 'assistant')!.id
  const offer = (await undoableReplies(turns.chatId)).find((reply) => reply.messageId === messageId)
  return { offer, undo: () => undoReplyFiles({ chatId: turns.chatId, messageId }) }
}
/**
 * Lists files with their length in bytes, such as `list.txt 4`. Folders are left out, so an empty
 * one doesn't show.
 */
const all = () =>
  readdirSync(folder, { recursive: true, withFileTypes: true }).flatMap((entry) =>
    entry.isFile()
      ? [
          `${path.relative(folder, path.join(entry.parentPath, entry.name))} ${readFileSync(path.join(entry.parentPath, entry.name)).length}`,
        ]
      : [],
  )

test('what an agent’s rm removes comes back whole with the reply’s Undo, however large it is', async () => {
  mkdirSync(path.join(folder, 'Photos/more'), { recursive: true })
  // The first file has 12 MB and the other forty 1 MB each. Odd numbers go to the inner folder:
  // `at` 1 becomes `Photos/more/1.jpg`, filled with the byte 1.
  for (let at = 0; at < 41; at++)
    writeFileSync(path.join(folder, `Photos/${at % 2 ? 'more/' : ''}${at}.jpg`), Buffer.alloc(at ? 1_000_000 : 12_000_000, at))
  writeFileSync(path.join(folder, 'list.txt'), 'list')
  const was = all()
  // `list.txt` is changed in one call and removed in the next, so Undo has to go back past the
  // added line, from 9 bytes to 4.
  const reply = await turn('mkdir made && echo x > made/x && rm -r made', 'echo more >> list.txt && rm -r Photos', 'rm list.txt')
  expect(all()).toEqual([])
  // `Photos` arrives as one item with its inner folder, not as 41 files.
  expect(readdirSync(path.join(trash, 'files')).toSorted()).toEqual(['Photos', 'list.txt', 'made'])
  expect(reply.offer?.stay).toEqual([])
  expect((await reply.undo()).refused).toEqual([])
  expect(all()).toEqual(was)
  // Undo takes its files out of the trash along with their info records. `made` stays there, as it
  // didn't exist before the reply.
  expect([readdirSync(path.join(trash, 'files')), readdirSync(path.join(trash, 'info'))]).toEqual([['made'], ['made.trashinfo']])
})
