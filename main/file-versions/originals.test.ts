/*
 * Runs whole turns in which a scripted provider calls real shell commands, and checks what is kept
 * of files that those commands change or remove. A call goes from the provider through the `sh`
 * tool to `BashTool`, while the turn hooks follow the changes. Somebody else writes between two
 * commands or in the middle of one, and the tests then look for that text in the person's folder
 * and in the chat's work folder. Each test gets fresh turns and an empty folder, which the helpers
 * reach through shared variables.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { ok } from '@tesselwick/shared/result.ts'
import type { ToolCall } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { chatTempDir, workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { startProvider, type Provider } from '../../tests/provider/start-provider.ts'
import { deletedForGood, keepOriginal } from '../agent-tools/bash-call/bash-services.ts'
import { BashTool } from '../agent-tools/bash-call/bash-tool.ts'
import { commandsOfTurns } from '../agent-tools/bash-call/originals-ahead.ts'
import { callTool } from '../agent-tools/model-tools/call-tool.fixture.ts'
import { openTurns } from '../agent/session/turns.fixture.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../base/workspace-config.ts'
import { announcePersonsFile } from '../base/files/persons-files.ts'
import { addGrant } from '../permissions/grants/chat-grants.ts'
import { filesFolderPath } from '../permissions/places/output-folder.ts'
import { setBashWorkerFactory } from '../shell/worker/remote-bash.ts'
import { startBashWorker } from '../shell/worker/start-worker.ts'
import { fileVersionsOfTurns, keepOriginalOf } from './of-turns.ts'
import { KEPT_FOR_A_DAY } from './keep-version.ts'
import { beginTurnFileVersions, keepOriginal as noteOriginal, newlyDeletedForGood, takeOriginals } from './originals.ts'
import { trimVersions, VERSIONS_FOLDER } from './trim-versions.ts'
import { undoableReplies, undoReplyFiles } from './undo/undo-replies.ts'
import { fileVersionHistory } from './version-history.ts'
import { giveVersionPaths } from './version-paths.fixture.ts'

setBashWorkerFactory(startBashWorker)

/**
 * Set anew before each test. The helpers below read these when they are called, so a test can
 * still change `yieldMs` before its turn.
 */
let turns: Awaited<ReturnType<typeof openTurns<Provider>>>
let folder: string
let outputs: string[]
/** How long a call waits for its command. */
let yieldMs: number
const at = (name: string) => path.join(folder, name)

beforeEach(async () => {
  yieldMs = 60_000
  outputs = []
  // The command travels in the input's `name` field. The provider gets only a short result, so the
  // full answer goes to `outputs` for tests that check what the agent is told.
  const run = async ({ chatId, input, messageId, sessionId }: ToolCall) => {
    const { name: command } = input as { name: string }
    const answer = await callTool(BashTool, { command, explanation: 'Tries it', yieldMs }, { chatId, messageId, sessionId })
    outputs.push(JSON.stringify(answer))
    return ok({ done: command })
  }
  turns = await openTurns(await startProvider(), {
    tools: { sh: { readOnly: false, execute: run } },
    stages: { hooks: [commandsOfTurns, fileVersionsOfTurns] },
  })
  folder = path.join(turns.root, 'person')
  giveVersionPaths(folder)
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { tempFolders: [], nativeSandbox: true }))
  mkdirSync(folder)
  await addGrant(turns.chatId, { path: folder, source: 'card' })
  // Holds for one test only: what `give` returns runs when that test has finished.
  onTestFinished(keepOriginal.from(keepOriginalOf).give())
})
afterEach(() => turns.close())

/**
 * Joins the text of all files at any depth, so a test can look for content without knowing what a
 * copy is called. Throws if the place doesn't exist.
 */
const textIn = (place: string): string =>
  readdirSync(place, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => readFileSync(path.join(entry.parentPath, entry.name), 'utf8'))
    .join('\n')

/** Runs one turn with a call for each command. Before each of them, somebody else can act. */
async function turn(commands: readonly string[], { from = folder, others }: { from?: string; others?: (step: number) => void } = {}) {
  // Each step is a function, so `others` acts when the provider reaches that step and not when the
  // list is made. With `step === 1`, it acts after the first command and before the second.
  const steps = commands.map((command, step) => () => {
    others?.(step)
    return { parts: [{ tool: 'sh', input: { name: `cd '${from}'; ${command}` } }] }
  })
  // The closing text calls no tool, which lets the turn end.
  turns.provider.answer(...steps, 'Done.')
  await turns.say('Do it')
  await turns.rest()
}

// In each case the person writes `a.txt` after the first command, and a later one removes that
// text, often under another name. For example, the turn writes `b.txt`, the person writes `a.txt`,
// `mv` puts this in place of `b.txt`, and `rm b.txt` then removes the person's text and not the
// turn's.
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
  // Shows that the commands really removed the text. Otherwise the copy would prove nothing.
  expect(textIn(folder)).not.toContain('by the person')
  expect(textIn(workDir(turns.chatId))).toContain('by the person')
})

/** The command waits here for the person. */
const WAITS = 'touch started; while [ ! -e saved ]; do sleep 0.02; done'

/**
 * The two sides meet through files: the command makes `started` and loops until `saved` exists,
 * and the person acts in between. Both lie in `from`, which must be the folder where the command
 * runs.
 */
async function turnWith(command: string, person: () => unknown, from = folder) {
  // Not awaited yet, because `started` appears only once the turn below runs, and the turn in turn
  // waits for `saved`.
  const acted = vi
    .waitFor(() => readFileSync(path.join(from, 'started')), 10_000)
    .then(async () => {
      await person()
      writeFileSync(path.join(from, 'saved'), '')
    })
  await turn([command], { from })
  // Makes the test fail if the person's part did.
  await acted
}

// The cases differ in what the command did to `a.txt` before the person saves it: nothing, a
// change, a removal or a replacement. What it did earlier must not make it take the person's text
// for its own.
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
    // Undefined in the case where the command has already removed the file.
    const was = statSync(at('a.txt'), { throwIfNoEntry: false })
    // Saves through a second file and a rename, so `a.txt` becomes another file on the disk and
    // not the old one with new text.
    writeFileSync(at('new'), bytes)
    renameSync(at('new'), at('a.txt'))
    announcePersonsFile({ at: at('a.txt'), saved: { bytes, was } })
  })
  expect(textIn(folder)).not.toContain('by the person')
  expect(textIn(workDir(turns.chatId))).toContain('by the person')
})

test('keeps a copy of what the person saves even if a command removes it before the app has noted it', async () => {
  writeFileSync(at('a.txt'), 'old')
  // The new text never reaches the disk here, so the copy can come only from the bytes in the
  // announcement. The command needs `rm -f`, as plain `rm` fails on a file that is gone.
  await turnWith(`${WAITS}; rm -f a.txt`, () => {
    const was = statSync(at('a.txt'))
    rmSync(at('a.txt'))
    announcePersonsFile({ at: at('a.txt'), saved: { bytes: Buffer.from('by the person'), was } })
  })
  expect(textIn(workDir(turns.chatId))).toContain('by the person')
})

test('keeps a copy of what the person moves back by undoing a reply if a running command then removes it', async () => {
  mkdirSync(at('songs'))
  writeFileSync(at('songs/a.txt'), 'by the person')
  await turn(['mv songs/a.txt a.txt'])
  // A move loses nothing, so there is no copy yet. The copy found at the end must therefore come
  // from the second turn.
  expect(textIn(workDir(turns.chatId))).not.toContain('by the person')
  const undo = async () => {
    const [{ messageId }] = await undoableReplies(turns.chatId)
    await undoReplyFiles({ chatId: turns.chatId, messageId })
    expect(readFileSync(at('songs/a.txt'), 'utf8')).toBe('by the person')
  }
  // The undo runs while the command waits in `songs`, so the `a.txt` that it then removes is the
  // one just moved back.
  await turnWith(`${WAITS}; rm a.txt`, undo, at('songs'))
  expect(textIn(folder)).not.toContain('by the person')
  expect(textIn(workDir(turns.chatId))).toContain('by the person')
})

test('keeps a copy of what a command removes after its turn has ended, which Undo leaves alone', async () => {
  // The call stops waiting after a second, so the turn ends while the command still loops. Writing
  // `saved` later lets it go on to `rm`.
  yieldMs = 1000
  writeFileSync(at('a.txt'), 'by the person')
  await turn([`${WAITS}; rm a.txt`])
  writeFileSync(at('saved'), '')
  // Nothing awaits the command any more, so the test has to poll for the copy and for its entry in
  // the history.
  await vi.waitFor(() => expect(textIn(workDir(turns.chatId))).toContain('by the person'), 10_000)
  await vi.waitFor(async () =>
    expect(await fileVersionHistory({ chatId: turns.chatId, path: at('a.txt') })).toMatchObject({ versions: [{ kind: 'original' }] }),
  )
  const [{ back, meanwhile }] = await undoableReplies(turns.chatId)
  // `started` was made during the turn, so it is offered. `a.txt` is missing from both lists
  // because it went only after the end.
  expect([...back, ...meanwhile]).toEqual([{ file: at('started'), to: null }])
})

test('the agent is told which files it deleted for good, once, and of none that have a copy', async () => {
  onTestFinished(deletedForGood.from(newlyDeletedForGood).give())
  mkdirSync(at('films'))
  for (const name of ['a.txt', 'film.mp4', 'films/old.mp4', 'moved.mp4']) writeFileSync(at(name), 'small')
  // No disk has room for copies of these.
  for (const name of ['film.mp4', 'films/old.mp4']) truncateSync(at(name), 2 ** 43)
  await turn(['rm film.mp4 a.txt', 'rm -r films', 'mv moved.mp4 there.mp4', 'echo more >> there.mp4; mv there.mp4 again.mp4'])
  // Gives one entry for each command, undefined where the answer names no file. `a.txt` is small
  // enough for a copy and so isn't named, and the last two commands only move or extend a file.
  const told = outputs.map((output) => /for good[^:]*: (.*?)\. Tell/.exec(output)?.[1])
  expect(told).toEqual(['“film.mp4”', '“old.mp4”', undefined, undefined])
})

test('what the chat makes in its own temporary folder is no change, nor is the folder for finished files that the app makes', async () => {
  const of = { chatId: turns.chatId, sessionId: StoreId.newSessionId() }
  beginTurnFileVersions(of)
  await addGrant(turns.chatId, { path: filesFolderPath(), source: 'card' })
  const made = path.join(filesFolderPath(), 'letter.txt')
  for (const file of [path.join(chatTempDir(turns.chatId), 'count.py'), made]) {
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, 'new')
  }
  // The second path is the folder and not the file in it, yet the result names `letter.txt` alone.
  // The file in the temporary folder doesn't show up at all.
  for (const hostPath of [path.join(chatTempDir(turns.chatId), 'count.py'), filesFolderPath()])
    await noteOriginal({ ...of, hostPath, step: { was: 'nothing' } })
  expect((await takeOriginals(of.sessionId)).places.made?.map(({ real }) => real)).toEqual([made])
})

test('what somebody else may have deleted for good while a program ran is kept for a day', async () => {
  mkdirSync(at('texts'))
  for (const name of ['diary.txt', 'named.txt']) writeFileSync(at(`texts/${name}`), name)
  // `diary.txt` is put together from two parts, so its name doesn't stand in the command, while
  // `named.txt` does. Only for the latter does the command itself show that it was meant.
  await turn([`python3 -c "import os; os.remove('texts/' + 'dia' + 'ry.txt'); os.remove('texts/named.txt')"`])
  const versions = path.join(workDir(turns.chatId), VERSIONS_FOLDER)
  expect(textIn(versions)).toContain('diary')
  const [copy] = readdirSync(path.join(versions, KEPT_FOR_A_DAY)).map((name) => path.join(versions, KEPT_FOR_A_DAY, name))
  // In seconds, as `utimesSync` takes them. 25 hours is just past the day for which such a copy is
  // kept.
  const yesterday = Date.now() / 1000 - 25 * 60 * 60
  utimesSync(copy, yesterday, yesterday)
  await trimVersions([versions])
  // Each file holds its own name, so an exact match means that this one copy is left and the aged
  // one is gone.
  expect(textIn(versions)).toBe('named.txt')
})
