import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import type { Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { moveToLinuxTrash } from '../../packages/desktop/src/system/linux-trash.ts'
import { startProvider, type Provider } from '../../tests/provider/start-provider.ts'
import { BashTool } from '../agent-tools/bash-call/bash-tool.ts'
import { callTool } from '../agent-tools/model-tools/call-tool.fixture.ts'
import { openTurns } from '../agent/session/turns.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { announcePersonsFile } from '../base/files/persons-files.ts'
import { addGrant } from '../permissions/grants/chat-grants.ts'
import { changesDir } from '../shell/changes/journal.ts'
import { setBashWorkerFactory } from '../shell/worker/remote-bash.ts'
import { startBashWorker } from '../shell/worker/start-worker.ts'
import { fileVersionsOfTurns } from './of-turns.ts'
import { undoableReplies, undoReplyFiles } from './undo/undo-replies.ts'
import { giveVersionPaths } from './version-paths.fixture.ts'

setBashWorkerFactory(startBashWorker)

let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let folder: string
/** How long a call waits for its command. */
let yieldMs: number
const at = (name: string) => path.join(folder, name)

beforeEach(async () => {
  yieldMs = 60_000
  const run = async ({ chatId, input, messageId, sessionId }: ToolCall) => {
    const { name: command } = input as { name: string }
    await callTool(BashTool, { command, explanation: 'Tries it', yieldMs }, { chatId, messageId, sessionId })
    return ok({ done: command })
  }
  turns = await openTurns(await startProvider(), {
    tools: { sh: { readOnly: false, execute: run } },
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

const textIn = (place: string): string =>
  readdirSync(place, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(path.join(entry.parentPath, entry.name), 'utf8'))
    .join('\n')

/** What can come back: what is in the trash, in the store and among the chat's versions. */
const kept = () =>
  [path.join(turns.root, 'data'), changesDir(), workDir(turns.chatId)].map((place) => (existsSync(place) ? textIn(place) : '')).join()

/** Runs one turn with a call for each command. Before each of them, somebody else can act. */
async function turn(commands: readonly string[], { from = folder, others }: { from?: string; others?: (step: number) => void } = {}) {
  const steps = commands.map((command, step) => () => {
    others?.(step)
    return { parts: [{ tool: 'sh', input: { name: `cd '${from}'; ${command}` } }] }
  })
  turns.provider.answer(...steps, 'Done.')
  await turns.say('Do it')
  await turns.rest()
}

test.each([
  ['took the name of a file that the turn had changed and moved', ['echo 1 > a.txt; mv a.txt b.txt', 'rm a.txt']],
  ['was moved onto a file that the turn had changed', ['echo 1 > b.txt', 'mv a.txt b.txt', 'rm b.txt']],
  ['was moved onto a file that the turn had made', ['echo 1 > made.txt', 'mv a.txt made.txt', 'rm made.txt']],
  ['was in a file that the turn had changed and then moved', ['echo 1 > a.txt', 'mv a.txt c.txt', 'rm c.txt']],
  ['was in a file that the turn had changed and then moved onto another', ['echo 1 > a.txt', 'mv a.txt b.txt', 'rm b.txt']],
  ['was in a file that the turn had made and then moved', ['mv a.txt c.txt; echo 1 > a.txt', 'mv a.txt b.txt', 'rm b.txt']],
  ['was moved into a new folder', ['echo 1 > b.txt', 'mkdir new; mv a.txt new', 'rm -r new']],
  ['was moved into a new folder by the same command that removed it', ['echo 1 > b.txt', 'mkdir new; mv a.txt new; rm -r new']],
  ['was moved by a program', ['echo 1 > made.txt', `python3 -c "import os; os.replace('a.txt', 'made.txt')"`, 'rm made.txt']],
])('keeps a copy of what somebody wrote during the turn if it %s and was then removed', async (_, commands) => {
  for (const name of ['a.txt', 'b.txt']) writeFileSync(at(name), 'old')
  await turn(commands, { others: (step) => step === 1 && writeFileSync(at('a.txt'), 'by the person') })
  expect(textIn(folder)).not.toContain('by the person')
  expect(kept()).toContain('by the person')
})

/** The command waits here for the person. */
const WAITS = 'touch started; while [ ! -e saved ]; do sleep 0.02; done'

async function turnWith(command: string, person: () => unknown, from = folder) {
  const acted = vi
    .waitFor(() => readFileSync(path.join(from, 'started')), 10_000)
    .then(async () => {
      await person()
      writeFileSync(path.join(from, 'saved'), '')
    })
  await turn([command], { from })
  await acted
}

test.each([
  ['removes', `${WAITS}; rm a.txt`],
  ['overwrites', `${WAITS}; echo 1 > a.txt`],
  ['changed before and removes', `echo 1 > a.txt; ${WAITS}; rm a.txt`],
  ['changed before and overwrites', `echo 1 > a.txt; ${WAITS}; echo 2 > a.txt`],
  ['changed by a program before and removes', `sed -i s/old/new/ a.txt; ${WAITS}; rm a.txt`],
  ['removed before and removes again', `rm a.txt; ${WAITS}; rm a.txt`],
  ['made before and removes', `echo 1 > made.txt; mv made.txt a.txt; ${WAITS}; rm a.txt`],
  ['removes with its folder', `${WAITS}; rm -r "$PWD"/*`],
])('keeps a copy of what the person saves during a command in a file that the command %s', async (_, command) => {
  writeFileSync(at('a.txt'), 'old')
  await turnWith(command, () => {
    const bytes = Buffer.from('by the person')
    const was = statSync(at('a.txt'), { throwIfNoEntry: false })
    writeFileSync(at('new'), bytes)
    renameSync(at('new'), at('a.txt'))
    announcePersonsFile({ at: at('a.txt'), saved: { bytes, was } })
  })
  expect(textIn(folder)).not.toContain('by the person')
  expect(kept()).toContain('by the person')
})

test('keeps a copy of what the person moves back by undoing a reply if a running command then removes it', async () => {
  mkdirSync(at('songs'))
  writeFileSync(at('songs/a.txt'), 'by the person')
  await turn(['mv songs/a.txt a.txt'])
  expect(kept()).not.toContain('by the person')
  const undo = async () => {
    const [{ messageId }] = await undoableReplies(turns.chatId)
    await undoReplyFiles({ chatId: turns.chatId, messageId })
    expect(readFileSync(at('songs/a.txt'), 'utf8')).toBe('by the person')
  }
  await turnWith(`${WAITS}; rm a.txt`, undo, at('songs'))
  expect(textIn(folder)).not.toContain('by the person')
  expect(kept()).toContain('by the person')
})

test('keeps a copy of what a command removes after its turn has ended, which its Undo brings back, too', async () => {
  yieldMs = 1000
  writeFileSync(at('a.txt'), 'by the person')
  await turn([`${WAITS}; rm a.txt`])
  writeFileSync(at('saved'), '')
  await vi.waitFor(async () => {
    const [{ back }] = await undoableReplies(turns.chatId)
    expect(back.map(({ to }) => to)).toContain(at('a.txt'))
  }, 20_000)
  expect(kept()).toContain('by the person')
})

test('what still runs is named as in the chat', async () => {
  yieldMs = 1000
  await turn([
    `echo 1 > a.txt; python3 -c "import os, time
while not os.path.exists('saved'): time.sleep(0.02)"`,
  ])
  const running = { name: 'Tries it', reason: 'Still running, and may change more' }
  await vi.waitFor(async () => expect((await undoableReplies(turns.chatId))[0]?.stay).toEqual([running]), 20_000)
  writeFileSync(at('saved'), '')
  await vi.waitFor(async () => expect((await undoableReplies(turns.chatId))[0].stay).toEqual([]), 20_000)
})
