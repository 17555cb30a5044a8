/*
 * Checks how the app behaves while the disk under the workspace folder gives no answer. The first
 * test starts six calls that need that disk, notes after 100 ms how many have settled and what is
 * left hanging, then brings the disk back and lets them finish. The second expects saving a
 * project to fail with a message, and no project to be there once the disk is back.
 */
import { call } from '@orpc/server'
import { setTimeout as pause } from 'node:timers/promises'
import { ensureChat } from '@tesselwick/workspace/lib/chats/making.ts'
import { openWorkspace } from '@tesselwick/workspace/lib/chats/open-workspace.fixture.ts'
import { killDisk } from '@tesselwick/workspace/lib/files/dead-disk.fixture.ts'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { insertActivity } from '@tesselwick/workspace/lib/activity/requests/record-activity.ts'
import { expect, onTestFinished, test } from 'vitest'
import { hearDisks } from '../base/disks/silent-disks.ts'
import type { ProcedureContext } from '../base/procedures.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { listMemories } from '../memories/memories.ts'
import { projectProcedures } from '../projects/procedures.ts'
import { readProjects } from '../projects/projects/read-projects.ts'
import { readSetup } from './turn-changes/setup.ts'

test('while the workspace’s disk gives no answer, only those who need it wait, and not the whole app', async () => {
  await openWorkspace()
  const { rootDir } = getWorkspaceConfig()
  const { back, hanging } = killDisk(rootDir)
  const waiting = [
    ensureChat({ firstWords: 'Hello', sessionId: StoreId.newSessionId() }),
    hearDisks(),
    insertActivity({ kind: 'language', purpose: 'turn', startedAt: Date.now(), status: 'finished' }),
    listMemories(memoryFolder()),
    readProjects(rootDir),
    readSetup(),
  ]
  let settled = 0
  // A rejection counts as settled too, so a call that fails early is noticed. The empty `catch`
  // only covers this side chain; `Promise.all` below still sees the failure.
  for (const each of waiting) void each.finally(() => settled++).catch(() => {})
  await pause(100)
  // Both values are taken before `back()`, because the calls are free to settle after it.
  const before = { hanging: Array.from(hanging), settled }
  back()
  await Promise.all(waiting)
  expect(before).toEqual({ hanging: [], settled: 0 })
})

test('a window soon hears that the disk gives no answer to what it saves of a project, so that it keeps the words', async () => {
  await openWorkspace()
  const { back } = killDisk(getWorkspaceConfig().rootDir)
  // Runs even if an expectation below fails, so the disk doesn't stay away.
  onTestFinished(back)
  const { create } = projectProcedures({ moveProjectDrafts() {} })
  const created = call(create, { name: 'Tour', instructions: 'Be brief' }, { context: {} as ProcedureContext })
  await expect(created).rejects.toThrow('isn’t answering')
  back()
  expect(await readProjects(getWorkspaceConfig().rootDir)).toEqual([])
})
