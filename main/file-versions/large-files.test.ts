import { execFileSync, spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { moveToLinuxTrash } from '../../packages/desktop/src/system/linux-trash.ts'
import { startProvider, type Provider } from '../../tests/provider/start-provider.ts'
import { BashTool } from '../agent-tools/bash-call/bash-tool.ts'
import { callTool } from '../agent-tools/model-tools/call-tool.fixture.ts'
import { openTurns } from '../agent/session/turns.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { addGrant } from '../permissions/grants/chat-grants.ts'
import { setBashWorkerFactory } from '../shell/worker/remote-bash.ts'
import { startBashWorker } from '../shell/worker/start-worker.ts'
import { fileVersionsOfTurns } from './of-turns.ts'
import { restoreFileVersion } from './restore.ts'
import { undoableReplies, undoReplyFiles } from './undo/undo-replies.ts'
import { fileVersionHistory } from './version-history.ts'
import { giveVersionPaths } from './version-paths.fixture.ts'

setBashWorkerFactory(startBashWorker)

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let folder: string

beforeEach(async () => {
  const run = async (command: string) => ok({ done: await callTool(BashTool, { command, explanation: 'Tries it' }, turns) })
  turns = await openTurns(await startProvider(), {
    tools: { sh: { readOnly: false, execute: ({ input }) => run((input as { name: string }).name) } },
    stages: { hooks: [fileVersionsOfTurns] },
  })
  folder = path.join(turns.root, 'person')
  giveVersionPaths(folder)
  const dataHome = path.join(turns.root, 'data')
  vi.stubEnv('XDG_DATA_HOME', dataHome)
  const trashItem = async ({ at: item }: Place) => {
    await moveToLinuxTrash(item, { dataHome, userId: process.getuid?.() ?? 0 })
  }
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { trashItem, tempFolders: [], nativeSandbox: true }))
  mkdirSync(folder)
  await addGrant(turns.chatId, { path: folder, source: 'card' })
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await turns.close()
})

/** One file is too large to be held in memory, and the others are too many. */
const FILES = { 'old.mov': 12_000_000, ...Object.fromEntries(Array.from({ length: 8 }, (_, at) => [`${at}.jpg`, 5_000_000 + at])) }
const hashOf = (file: string) => createHash('sha256').update(readFileSync(file)).digest('hex')
const all = () => readdirSync(folder).map((name) => [name, hashOf(path.join(folder, name))])

/** Runs a command as a turn and undoes its reply. Returns the files before and after the command. */
async function undone(command: string) {
  for (const [name, size] of Object.entries(FILES)) writeFileSync(path.join(folder, name), Buffer.alloc(size, name))
  const was = all()
  turns.provider.answer({ parts: [{ tool: 'sh', input: { name: `cd '${folder}' && ${command}` } }] }, 'Done.')
  await turns.say('Do it')
  await turns.rest()
  const changed = all()
  const [{ messageId, stay }] = await undoableReplies(turns.chatId)
  expect([stay, (await undoReplyFiles({ chatId: turns.chatId, messageId })).refused]).toEqual([[], []])
  return { changed, was }
}

test.each([
  ['cp', 'cp 1.jpg old.mov && cp 2.jpg 3.jpg'],
  ['a redirection', 'echo more >> old.mov'],
  ['a redirection of the app’s shell', 'tesselwick --help > old.mov'],
  ['a program that writes into them', `python3 -c "import glob; [open(f, 'r+b').write(b'new') for f in glob.glob('*')]"`],
  ['a program that replaces them', `python3 -c "import os; os.replace('1.jpg', 'old.mov'); os.replace('2.jpg', '3.jpg')"`],
  ['a program that removes them', `python3 -c "import os, glob; [os.remove(f) for f in glob.glob('*')]"`],
])('what %s changes in large files comes back with the reply’s Undo', async (_, command) => {
  const { changed, was } = await undone(command)
  expect(changed).not.toEqual(was)
  expect(all()).toEqual(was)
  expect(await undoableReplies(turns.chatId)).toMatchObject([{ isUndone: true }])
})

test('a large file can be brought forward again after Undo', async () => {
  const { changed, was } = await undone('echo more >> old.mov')
  const file = path.join(folder, 'old.mov')
  const { versions } = (await fileVersionHistory({ chatId: turns.chatId, path: file }))!
  const { copy = '' } = versions.find(({ size }) => size === FILES['old.mov'] + 'more\n'.length)!
  const { replaced = '' } = await restoreFileVersion({ chatId: turns.chatId, copy, file })
  expect(all()).toEqual(changed)
  await restoreFileVersion({ chatId: turns.chatId, copy: replaced, file })
  expect(all()).toEqual(was)
})

test('a folder that is removed from another disk goes to the trash there, and comes back whole', { tags: 'as-root' }, async () => {
  const disk = path.join(folder, 'disk')
  mkdirSync(disk)
  execFileSync('mount', ['-t', 'tmpfs', 'none', disk])
  onTestFinished(() => void spawnSync('umount', ['-l', disk]))
  mkdirSync(path.join(disk, 'films/old'), { recursive: true })
  writeFileSync(path.join(disk, 'films/old/a.mov'), 'a film')
  writeFileSync(path.join(disk, 'films/b.mov'), 'another')
  const { ino } = statSync(path.join(disk, 'films/b.mov'))
  turns.provider.answer({ parts: [{ tool: 'sh', input: { name: `cd '${disk}' && rm -r films` } }] }, 'Done.')
  await turns.say('Do it')
  await turns.rest()
  const trash = path.join(disk, `.Trash-${process.getuid?.()}`)
  // The file itself went there, and no copy of it.
  expect([readdirSync(disk), readdirSync(path.join(trash, 'files')), statSync(path.join(trash, 'files/films/b.mov')).ino]).toEqual([
    [path.basename(trash)],
    ['films'],
    ino,
  ])
  const messageId = (await turns.transcript()).findLast(({ role }) => role === 'assistant')!.id
  await undoReplyFiles({ chatId: turns.chatId, messageId })
  expect(['old/a.mov', 'b.mov'].map((name) => readFileSync(path.join(disk, 'films', name), 'utf8'))).toEqual(['a film', 'another'])
})
