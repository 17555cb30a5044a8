/*
 * Checks that memories and a project which can't be read for now are neither reported as gone nor
 * overwritten. One chat runs through the whole scenario in a temporary workspace: each step
 * changes what is readable, then sends a message and looks at its memory and project parts. Since
 * those messages are saved, each step depends on the ones before it.
 */
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { call } from '@orpc/server'
import { listedModel } from '@tesselwick/ai-gateway/lib/model.fixture.ts'
import { unwrap } from '@tesselwick/shared/result.ts'
import { setChatProject } from '@tesselwick/workspace/lib/chat-list/chat-changes.ts'
import { ChatReads } from '@tesselwick/workspace/lib/chats/chat-reads.ts'
import { ChatWrites } from '@tesselwick/workspace/lib/chats/chat-writes.ts'
import { newChat, openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { newFolder } from '@tesselwick/workspace/lib/records/chat-records.fixture.ts'
import { expect, test, vi } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import { getWorkspaceConfig, setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { listMemories, saveMemory } from '../../memories/memories.ts'
import { projectProcedures } from '../../projects/procedures.ts'
import { createProjectNow } from '../../projects/projects/change-projects.ts'
import { newMessage } from '../messages/new-message.ts'
import { createMemoryPart } from './memory.ts'
import { createProjectPart } from './project.ts'

/** The error with which files of this name can't be read, as if a cloud service had them only online or another account owned them. */
let refusal: { code: string; name: string } | undefined
// The mocked readers look at `refusal` on each call, so assigning it takes effect at the next read
// without loading the modules again.
vi.mock(import('../../shell/file-system/told-text.ts'), async (load) => {
  const real = await load()
  const check = (file: string) => {
    // Copies `code` onto the error, where Node's own file errors carry it too.
    if (refusal && path.basename(file) === refusal.name) throw Object.assign(new Error(`${refusal.code}: refused, read`), refusal)
  }
  return {
    // The check runs before the real read. Here a refusal rejects the promise, while `toldTextNow`
    // throws at once.
    toldText: async (file, startBytes) => (check(file), real.toldText(file, startBytes)),
    toldTextNow: (file) => (check(file), real.toldTextNow(file)),
  }
})

test.each([
  ['EACCES', 'closed'],
  ['EIO', 'away'],
  ['ETIMEDOUT', 'away'],
])('what can’t be read (%s) stays listed and unchanged, and the agent keeps what it was told', async (code, unread) => {
  const rootDir = newFolder()
  await openWorkspace({ rootDir })
  const folders = { userDataDir: path.join(rootDir, 'data'), workspaceMachineDir: path.join(rootDir, 'machine') }
  setWorkspaceConfig({ ...getWorkspaceConfig(), ...folders } as WorkspaceConfig)
  const projects = projectProcedures({ moveProjectDrafts: () => {} })
  const context = { context: {} as ProcedureContext }
  const of = await newChat()
  // Builds a message from the stored history and saves it, so that the next call compares against
  // what this one told.
  async function told() {
    const history = unwrap(await ChatReads.history(of))
    const contextParts = [createMemoryPart, createProjectPart]
    const message = unwrap(await newMessage({ ...of, contextParts, history, modelURI: listedModel('quill').uri, prompt: 'Hello' }))
    unwrap(await ChatWrites.saveMessageWithParts(message, of.chatId))
    return message.parts.flatMap((part) => (part.type === 'data-memory' || part.type === 'data-project' ? [part.data] : []))
  }
  saveMemory(memoryFolder(), { name: 'tea', text: 'Drinks green tea.' })
  saveMemory(memoryFolder(), { name: 'coffee', text: 'None after noon.' })
  const { project } = createProjectNow({ name: 'Boat', instructions: 'Mind the tide.' })
  await setChatProject(of.chatId, project.id)
  const boat = { project: { id: 'boat', instructions: 'Mind the tide.', name: 'Boat' } }
  expect(await told()).toEqual([expect.objectContaining({ tells: 'whole' }), boat])

  refusal = { code, name: 'tea.md' }
  // The unread memory is left out of the changed ones but its name still counts as found, so it
  // isn't forgotten either and no memory note is made. The project part comes with every message,
  // here with the same data.
  expect(await told()).toEqual([boat])
  expect(new Map((await listMemories(memoryFolder())).map(({ isUnread, name, text }) => [name, { isUnread, text }]))).toEqual(
    new Map([
      ['coffee', { isUnread: undefined, text: 'None after noon.' }],
      ['tea', { isUnread: true, text: '' }],
    ]),
  )

  // The same if their whole folders can't be read.
  const closed = ['Memory', 'Projects'].map((name) => path.join(rootDir, name))
  // A plain file takes each folder's place. The path still exists, so the failure isn't ENOENT,
  // and `isReallyEmpty` doesn't take the folder for a missing one.
  for (const folder of closed) {
    renameSync(folder, `${folder} away`)
    writeFileSync(folder, '')
  }
  expect(await told()).toEqual([boat])
  for (const folder of closed) {
    // The file has to go first, because a folder can't be renamed onto it.
    rmSync(folder)
    renameSync(`${folder} away`, folder)
  }

  const file = path.join(rootDir, 'Projects/Boat/AGENTS.md')
  // Replaces the refusal of tea.md, which is readable again. Its digest equals the one told at the
  // start, so still no memory note appears.
  refusal = { code, name: 'AGENTS.md' }
  expect(await told()).toEqual([boat])
  expect(await call(projects.list, undefined, context)).toMatchObject([{ id: 'boat', name: 'Boat', unread }])
  const update = (was: string) => call(projects.update, { id: 'boat', instructions: { now: 'Mine.', was } }, context)
  // An empty `was` is what a caller would send who took the unreadable instructions for empty
  // ones. The update has to fail instead of replacing them.
  await expect(update('')).rejects.toThrow('The files of “Boat” can’t be read right now')
  await expect(call(projects.delete, { id: 'boat' }, context)).rejects.toThrow('can’t be read right now')
  // Also lets the next case start with readable files, as all cases share this variable.
  refusal = undefined
  // Reads the disk directly, past the mock, to show that the refused update and deletion left the
  // file as it was.
  expect(readFileSync(file, 'utf8')).toContain('Mind the tide.')
  expect(await update('Mind the tide.')).toMatchObject({ instructions: 'Mine.' })
  // Once the file is readable, the project's new text is told instead of the repeated last note.
  expect(await told()).toEqual([{ project: { ...boat.project, instructions: 'Mine.' } }])
})
