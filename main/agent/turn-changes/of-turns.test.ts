/*
 * Runs the turn hook against a real workspace folder and checks which changes to projects and
 * memories end up on the reply's card and what undoing them brings back. Most tests go through one
 * helper that saves a reply, begins the turn, changes files directly, ends the turn and reads the
 * card from the stored chat. The undo functions then get those stored changes, so recording and
 * undoing are tested together. The last test calls the hook itself, because it needs two sessions
 * whose steps interleave. The workspace folder is shared, so it is reset before each test.
 */
import { readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { unwrap } from '@tesselwick/shared/result.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import type { SetupChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { beforeEach, expect, test } from 'vitest'
import { atPlaceWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { moving } from '../../base/files/moves.ts'
import { announcePersonsFile } from '../../base/files/persons-files.ts'
import { notedHere } from '../../base/noted-here.ts'
import { withTurnContext } from '../../base/turns/call-context.ts'
import { recordMemoryChange } from '../../base/turns/setup-changes.ts'
import type { OfSession } from '../../base/turns/turn-hook.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { trashIn } from '../../files/actions/trash/system-trash.fixture.ts'
import { listMemories, saveMemory } from '../../memories/memories.ts'
import { createProjectNow, followingRename, updateProjectNow } from '../../projects/projects/change-projects.ts'
import { readProjects } from '../../projects/projects/read-projects.ts'
import { saveCutOffSetups, setupChangesOfTurns } from './of-turns.ts'
import { undoMemoryChanges, undoProjectChanges } from './undo-setup-changes.ts'

const rootDir = newFolder()
const at = (...names: string[]) => path.join(rootDir, ...names)
/**
 * Pairs id with name, because a rename keeps the id: "boat: Ship" is the project made as Boat.
 * Retired projects are left out, and sorting makes the result independent of reading order.
 */
const projects = async () => (await readProjects(rootDir)).flatMap(({ id, name, retired }) => (retired ? [] : `${id}: ${name}`)).toSorted()

beforeEach(async () => {
  // A project or memory left by an earlier test would turn up in the lists that the next one
  // compares in full.
  for (const name of ['Projects', 'Memory', 'Skills']) rmSync(at(name), { recursive: true, force: true })
  await openWorkspace({ rootDir })
  const own = { runtimeDir: at('runtime'), systemSkillsDir: at('system-skills'), userDataDir: at('user-data') }
  // Spreads the configuration in force after openWorkspace, so only the places named here are
  // replaced, with ones below the test's own folder.
  setWorkspaceConfig({ ...getWorkspaceConfig(), ...own, workspaceMachineDir: at('machine') } as WorkspaceConfig)
})

/** Runs a turn with one command, and returns what it has changed. */
async function turn(command: string, work: (of: OfSession) => unknown, { isKilled = false } = {}): Promise<SetupChange[]> {
  const of = await newChat()
  const [id, createdAt] = [StoreId.newMessageId(), new Date()]
  const metadata = { createdAt, id: StoreId.newPartId(), messageId: id, sessionId: of.sessionId }
  // The command is never run. Its text matters where the system doesn't report what programs
  // change: there, a change counts as the turn's if a step's input mentions the name.
  const call = { type: 'tool-bash', toolCallId: 'a', state: 'output-available', input: { command }, output: {}, metadata }
  const reply = {
    id,
    role: 'assistant' as const,
    metadata: { createdAt, sessionId: of.sessionId },
    parts: [call as unknown as SessionMessagePart],
  }
  // The reply must be stored before the turn ends: the card is saved as a part of this message,
  // and saving a cut-off turn looks for the last assistant reply in the history.
  unwrap(await ChatWrites.saveMessageWithParts(reply, of.chatId))
  // Resolves only once the setup has been read and noted, so whatever the work does next differs
  // from that state.
  await setupChangesOfTurns.begins?.(of)
  await work(of)
  const note = path.join(notedHere('turn-setups'), `${of.sessionId}.jsonl`)
  // Has to be read before the turn ends, since ending removes the note. A killed turn gets these
  // bytes back, as if it had never ended.
  const noted = readFileSync(note)
  // A killed turn has no last step, and leaves its note.
  await setupChangesOfTurns.ends?.({ ...of, ...(!isKilled && { lastStep: id }), messages: [reply] })
  if (isKilled) {
    writeFileSync(note, noted)
    await saveCutOffSetups()
  }
  // Holds for both ways of ending: neither a finished turn nor a saved cut-off one may leave a
  // note behind.
  expect(readdirSync(path.dirname(note))).toEqual([])
  const parts = unwrap(await ChatReads.history(of)).flatMap(({ parts: all }) => all)
  return parts.flatMap((part) => (part.type === 'data-setupChanges' ? part.data.changes : []))
}

test('a project that the turn renames stays the same, and what the person makes and renames meanwhile is theirs', async () => {
  for (const name of ['Garden', 'Boat']) createProjectNow({ name })
  // The command mentions House and Ship too, so their names alone could put them on the card. What
  // keeps them off is that the person's changes are followed during the turn.
  const changes = await turn('mv Projects/Garden Projects/Park; echo House Ship', async () => {
    renameSync(at('Projects/Garden'), at('Projects/Park'))
    await followingRename('boat', 'Ship', () => updateProjectNow('boat', { name: 'Ship' }))
    createProjectNow({ name: 'House' })
    announcePersonsFile({ at: at('Projects/House') })
  })
  // An array must match in length as well, so this also proves that House and Ship are not listed.
  expect(changes).toMatchObject([{ change: 'changed', name: 'Park', fields: [{ field: 'name', before: 'Garden', after: 'Park' }] }])
  expect(await undoProjectChanges(changes)).toEqual({ undone: 1, skipped: 0 })
  expect(await projects()).toEqual(['boat: Ship', 'garden: Garden', 'house: House'])
})

test('a project’s deleted folder comes back from the trash with its id, and can’t be undone if it isn’t there', async () => {
  for (const name of ['Farm', 'Plane']) createProjectNow({ name })
  // Makes name and id differ, so the last check can tell whether the id farm came back, and not
  // one derived from the folder name Field.
  updateProjectNow('farm', { name: 'Field' })
  const changes = await turn('rm -r Projects/Field Projects/Plane', async () => {
    await atPlaceWithin(rootDir, at('Projects/Field'), trashIn(rootDir))
    // Deleted outright, so it isn't found in the trash, the change gets no trashed identity, and
    // Undo has to skip it.
    rmSync(at('Projects/Plane'), { recursive: true })
  })
  expect(changes.map(({ change, name, project }) => [change, name, project?.trashed !== undefined])).toEqual([
    ['removed', 'Field', true],
    ['removed', 'Plane', false],
  ])
  expect(await undoProjectChanges(changes)).toEqual({ undone: 1, skipped: 1 })
  expect(await projects()).toEqual(['farm: Field'])
})

test('a memory that the turn renames is the same one, and Undo finds it under the name that the person gave it since', async () => {
  saveMemory(at('Memory'), { name: 'tea', text: 'Green.' })
  const changes = await turn('mv Memory/tea.md Memory/drinks.md; echo Black. > Memory/drinks.md', () => {
    renameSync(at('Memory/tea.md'), at('Memory/drinks.md'))
    // Writes into the existing file, which stays the same file on disk. The names tea and drinks
    // don't match, so only that identity pairs the two as one memory.
    writeFileSync(at('Memory/drinks.md'), 'Black.')
  })
  expect(changes).toMatchObject([{ change: 'changed', name: 'drinks', memory: { before: 'Green.', after: 'Black.', renamedFrom: 'tea' } }])
  const [from, to] = [at('Memory/drinks.md'), at('Memory/cups.md')]
  // Happens after the turn has ended, so the card still says drinks. Undo has to follow the move
  // to cups, then restore both the old text and the name tea.
  await moving({ from, to, kind: 'moved', by: 'person' }, async () => renameSync(from, to))
  expect(await undoMemoryChanges(changes.map(({ memory, name }) => ({ ...memory!, name })))).toEqual({ undone: 1, skipped: 0 })
  expect((await listMemories(at('Memory'))).map(({ name, text }) => [name, text])).toEqual([['tea', 'Green.']])
})

test('what a killed turn did to a memory can still be undone', async () => {
  saveMemory(at('Memory'), { name: 'tea', text: 'Green.' })
  const changes = await turn(
    'tesselwick memory save tea',
    (of) => {
      saveMemory(at('Memory'), { name: 'tea', text: 'Black.' })
      // Records the change in the turn's context, as a command of that session would. The command
      // says tea but not tea.md, which is what is searched for while the memory exists, so the
      // recorded entry matters here.
      withTurnContext(of, () => recordMemoryChange('tea', { before: 'Green.', after: 'Black.' }))
    },
    { isKilled: true },
  )
  expect(changes).toEqual([{ change: 'changed', kind: 'memory', name: 'tea', memory: { before: 'Green.', after: 'Black.' } }])
})

test('a turn that begins while those cut off before are being saved keeps its own note', async () => {
  const cutOff = await Promise.all([newChat(), newChat()])
  const notes = notedHere('turn-setups')
  for (const { chatId, sessionId } of cutOff) {
    await setupChangesOfTurns.begins?.({ chatId, sessionId })
    const noted = readFileSync(path.join(notes, `${sessionId}.jsonl`))
    // Without a last step no card is written, and the note goes. Writing it back leaves two
    // sessions that look cut off.
    await setupChangesOfTurns.ends?.({ chatId, sessionId, messages: [] })
    writeFileSync(path.join(notes, `${sessionId}.jsonl`), noted)
  }
  const [first, last] = cutOff.toSorted((one, other) => (one.sessionId < other.sessionId ? -1 : 1))
  const { promise, resolve } = Promise.withResolvers<void>()
  // Keeps saving waiting at the first session until the promise resolves. The key must be the one
  // under which that session is saved, or nothing would be held up.
  const isHeld = inTurn(`cut-off setup ${first.sessionId}`, () => promise)
  const saving = saveCutOffSetups()
  // Gives saving time to find both notes and reach the held one before the other session begins
  // anew.
  await pause(100)
  // Saves this session's old note first and then begins a new one under the same file name, which
  // the waiting call must not take for the old one.
  await setupChangesOfTurns.begins?.(last)
  resolve()
  await Promise.all([isHeld, saving])
  expect(readdirSync(notes)).toEqual([`${last.sessionId}.jsonl`])
  // Stops following the person's changes and removes the session from the turns under way, which
  // are kept for the whole module.
  await setupChangesOfTurns.ends?.({ ...last, messages: [] })
})
