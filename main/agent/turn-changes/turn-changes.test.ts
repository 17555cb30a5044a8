/*
 * Exercises the recording of project and memory changes during a turn, and the undoing of project
 * changes afterwards, against a real temporary workspace on disk. Changes recorded inside
 * `withTurnContext` are gathered per turn, `consumeSetupChanges` hands them over folded together,
 * and `undoProjectChanges` compares them with the projects as they stand. The workspace config is
 * shared by the whole process, so it is set before each test and cleared after it.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ProjectFieldChange, SetupChange } from '@tesselwick/workspace/lib/session-message/data-parts/turn-notes.ts'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { withTurnContext } from '../../base/turns/call-context.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { createProjectNow, updateProjectNow } from '../../projects/projects/change-projects.ts'
import { readProjects } from '../../projects/projects/read-projects.ts'
import { consumeSetupChanges, recordMemoryChange, recordProjectChange } from '../../base/turns/setup-changes.ts'
import { undoProjectChanges } from './undo-setup-changes.ts'

const turn = { chatId: 'chat' as ChatId, sessionId: 'ses_1' as SessionId }
let root: string

beforeEach(() => {
  root = mkdtempSync(path.join(os.tmpdir(), 'turns-'))
  mkdirSync(path.join(root, '.tesselwick'))
  setWorkspaceConfig({ deviceId: newDeviceId(), rootDir: root } as unknown as WorkspaceConfig)
})
afterEach(() => {
  setWorkspaceConfig(undefined)
  rmSync(root, { recursive: true, force: true })
})

/**
 * Writes the project and records the change as two steps. Undo compares the recorded `after` with
 * the stored project, so a record without the write would be skipped.
 */
const rename = (before: string, after: string) => {
  updateProjectNow('a', { name: after })
  recordProjectChange({ after: { name: after }, before: { name: before }, id: 'a' }, [{ field: 'name', before, after }])
}

test('renaming a project twice and changing its colour is one change, and undoing it keeps what the person changed since', async () => {
  createProjectNow({ name: 'A' })
  withTurnContext(turn, () => {
    rename('A', 'B')
    rename('B', 'C')
    updateProjectNow('a', { color: 'red' })
    recordProjectChange({ after: { name: 'C', color: 'red' }, before: { name: 'C' }, id: 'a' }, [
      { field: 'color', before: null, after: 'red' },
    ])
  })
  const changes = await consumeSetupChanges(turn, () => true)
  expect(changes).toEqual([
    {
      change: 'changed',
      kind: 'project',
      name: 'C',
      fields: [
        { field: 'name', before: 'A', after: 'C' },
        { field: 'color', before: null, after: 'red' },
      ],
      project: { id: 'a', before: { name: 'A' }, after: { name: 'C', color: 'red' } },
    },
  ])
  // Consuming empties the turn's record, so a second call has nothing left to report.
  expect(await consumeSetupChanges(turn, () => true)).toEqual([])
  // The stored colour is now blue while the change recorded red, so undo leaves it and counts one
  // skipped. The name is still C and goes back to A.
  updateProjectNow('a', { color: 'blue' })
  expect(await undoProjectChanges(changes)).toEqual({ undone: 1, skipped: 1 })
  expect(await readProjects(root)).toMatchObject([{ name: 'A', color: 'blue' }])
})

test('if another project has taken the name, it stays, and the rest is restored', async () => {
  createProjectNow({ name: 'A' })
  updateProjectNow('a', { name: 'B', color: 'red' })
  createProjectNow({ name: 'A' })
  // Both fields still hold their `after` values, so undo first tries name A and no colour in one
  // write. The second project holds the name A, so the colour alone is restored: one undone, one
  // skipped.
  const fields = [
    { field: 'name', before: 'A', after: 'B' },
    { field: 'color', before: null, after: 'red' },
  ] satisfies ProjectFieldChange[]
  const change = { change: 'changed', kind: 'project', name: 'B', fields, project: { id: 'a', after: { name: 'B' } } } satisfies SetupChange
  expect(await undoProjectChanges([change])).toEqual({ undone: 1, skipped: 1 })
  expect((await readProjects(root)).map(({ color, name }) => [name, color])).toEqual(expect.arrayContaining([['B', undefined]]))
})

test('undoing the creation of a project removes it, once', async () => {
  createProjectNow({ name: 'A' })
  const change = { change: 'added', kind: 'project', name: 'A', project: { id: 'a', after: { name: 'A' } } } as const
  expect(await undoProjectChanges([change])).toEqual({ undone: 1, skipped: 0 })
  // The first undo retired the project, and a retired project is not undone again.
  expect(await undoProjectChanges([change])).toEqual({ undone: 0, skipped: 1 })
})

test('a memory is compared before and after the turn, and one that was created and deleted does not count', async () => {
  withTurnContext(turn, () => {
    recordMemoryChange('kept', { before: 'one', after: 'two' })
    // The two records of `kept` fold into the first `before` and the last `after`: one to two and
    // two to three become one to three.
    recordMemoryChange('kept', { before: 'two', after: 'three' })
    recordMemoryChange('short', { before: null, after: 'x' })
    recordMemoryChange('short', { before: 'x', after: null })
  })
  // Recorded outside `withTurnContext`, so it must not show up among this turn's changes.
  recordMemoryChange('outside', { before: null, after: 'x' })
  expect(await consumeSetupChanges(turn, ({ name }) => name !== 'short')).toEqual([
    { change: 'changed', kind: 'memory', name: 'kept', memory: { before: 'one', after: 'three' } },
  ])
})
