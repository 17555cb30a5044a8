import { execFileSync } from 'node:child_process'
import { lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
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
import { undoReplyFiles } from './undo/undo-replies.ts'
import { giveVersionPaths } from './version-paths.fixture.ts'

setBashWorkerFactory(startBashWorker)

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let folder: string

beforeEach(async () => {
  const run = async (command: string) =>
    ok({ done: await callTool(BashTool, { command, explanation: 'Tries it', yieldMs: 60_000 }, turns) })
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

const git = (...args: string[]) =>
  execFileSync('git', ['-C', folder, '-c', 'user.name=Ann', '-c', 'user.email=ann@example.org', ...args], { encoding: 'utf8' })
const files = () =>
  Object.fromEntries(
    readdirSync(folder, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name, parentPath }) => path.join(parentPath, name))
      .map((file) => [path.relative(folder, file), `${readFileSync(file, 'latin1')} ${lstatSync(file).mode}`]),
  )
const COMMANDS = [
  'git stash -q',
  'git checkout -q side',
  'echo agent > c.txt',
  'git add c.txt',
  'git -c user.name=a -c user.email=a@example.org commit -qm agent',
  // Removes the folders of objects, in which git had made and renamed files.
  'git gc -q --prune=now',
]

test('what an agent’s git did in the person’s repository is undone whole, also after it has cleared up there', async () => {
  writeFileSync(path.join(folder, 'a.txt'), 'one\n')
  writeFileSync(path.join(folder, 'b.txt'), 'two\n')
  git('init', '-q', '-b', 'main')
  git('add', '.')
  git('commit', '-qm', 'one')
  writeFileSync(path.join(folder, 'a.txt'), 'one more\n')
  git('commit', '-qam', 'two')
  git('branch', 'side', 'HEAD~1')
  writeFileSync(path.join(folder, 'b.txt'), 'not committed\n')
  const before = files()
  turns.provider.answer({ parts: [{ tool: 'sh', input: { name: [`cd '${folder}'`, ...COMMANDS].join(' && ') } }] }, 'Done.')
  await turns.say('Do it')
  await turns.rest()
  expect(files()).not.toEqual(before)
  const messageId = (await turns.transcript()).findLast(({ role }) => role === 'assistant')!.id
  expect((await undoReplyFiles({ chatId: turns.chatId, messageId })).refused).toEqual([])
  expect(Object.keys(files()).toSorted()).toEqual(Object.keys(before).toSorted())
  expect(files()).toEqual(before)
  expect(git('fsck', '--full')).toBe('')
})
