/*
 * Checks how drafts written before a workspace opens get from their own folder into the
 * workspace's store. The tests work on real temporary folders: a store created again on the same
 * folder plays the next start, and changed permission bits play a disk that refuses. They look at
 * which drafts the workspace shows afterwards and what is left in the early folder.
 */
import { chmodSync, existsSync, mkdirSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { expect, test } from 'vitest'
import type { DraftOp } from '../../../src/shared/drafts.ts'
import { createDraftStore } from './draft-store.ts'
import { createEarlyDrafts } from './early-drafts.ts'

const options = () => ({ timeZone: 'UTC', moveToTrash: async () => {}, onChange: () => {}, logger: silentLogger })
const newFolder = () => mkdtempSync(path.join(tmpdir(), 'early-drafts-'))

test('what an interrupted start left behind replaces nothing that was written in the workspace since', async () => {
  const [earlyDir, rootDir] = [newFolder(), newFolder()]
  mkdirSync(workspaceLayout(rootDir).dataDir)
  const write = (drafts: { apply: (batch: { client: string; ops: DraftOp[]; seq: number }) => Promise<void> }, op: DraftOp) =>
    drafts.apply({ client: 'w', ops: [op], seq: 1 })
  const early = createEarlyDrafts({ ...options(), rootDir: earlyDir })
  await write(early, { type: 'create', draft: { id: 'a', words: 'Early', createdAt: 1000, updatedAt: 1000 } })
  const opened = createDraftStore({ ...options(), rootDir })
  await early.carryInto(opened)
  await write(opened, { type: 'update', id: 'a', set: { words: 'Later' }, at: 5000 })

  // The app was killed.
  const next = createDraftStore({ ...options(), rootDir })
  // This store hasn't read its folder yet when carryInto runs; reconcile does that only
  // afterwards.
  await createEarlyDrafts({ ...options(), rootDir: earlyDir }).carryInto(next)
  await next.reconcile()
  expect(next.snapshot().drafts).toMatchObject([{ id: 'a', words: 'Later' }])
})

// Root ignores permission bits and Windows doesn't apply these modes, so the disk wouldn't refuse
// there.
test.skipIf(process.platform === 'win32' || process.getuid?.() === 0)(
  'what an earlier start left and can’t be read yet comes later, without bringing back what was sent meanwhile',
  async () => {
    const [earlyDir, rootDir] = [newFolder(), newFolder()]
    for (const dir of [earlyDir, rootDir]) mkdirSync(workspaceLayout(dir).dataDir)
    const write = (drafts: Pick<ReturnType<typeof createEarlyDrafts>, 'apply'>, ...ops: DraftOp[]) =>
      drafts.apply({ client: 'w', ops, seq: 1 })
    const draft = (id: string) => ({ type: 'create' as const, draft: { id, words: `Words of ${id}`, createdAt: 1000, updatedAt: 1000 } })
    await write(createEarlyDrafts({ ...options(), rootDir: earlyDir }), draft('earlier'))
    const opened = createDraftStore({ ...options(), rootDir })
    const early = createEarlyDrafts({ ...options(), rootDir: earlyDir })
    await write(early, draft('now'))
    const { draftsDir } = workspaceLayout(earlyDir)
    // Mode 0 forbids listing the folder, so the draft of the earlier start stays unknown, while
    // 'now' is already in this store's memory.
    chmodSync(draftsDir, 0)
    await expect(early.carryInto(opened)).rejects.toThrow('could not be read')
    const shown = () => opened.snapshot().drafts.map(({ id }) => id)
    expect(shown()).toEqual(['now'])
    await write(opened, { type: 'remove', id: 'now' })
    chmodSync(draftsDir, 0o700)
    // The same instance has to be used again: it remembers in memory that 'now' was carried over,
    // and skips it even if its file is still here.
    await early.carryInto(opened)
    expect(shown()).toEqual(['earlier'])
  },
)

test.skipIf(process.platform === 'win32' || process.getuid?.() === 0)(
  'a file that can’t be deleted yet doesn’t keep the workspace from opening',
  async () => {
    const [earlyDir, rootDir] = [newFolder(), newFolder()]
    mkdirSync(workspaceLayout(rootDir).dataDir)
    const early = createEarlyDrafts({ ...options(), rootDir: earlyDir })
    await early.apply({
      client: 'w',
      ops: [{ type: 'create', draft: { id: 'a', words: 'Early', createdAt: 1000, updatedAt: 1000 } }],
      seq: 1,
    })
    const folder = early.snapshot().drafts[0]?.folder ?? ''
    // With 0o500, the folder can be read and entered, but nothing in it can be deleted.
    chmodSync(folder, 0o500)
    await early.carryInto(createDraftStore({ ...options(), rootDir }))
    expect(early.clear()).toBe(false)
    chmodSync(folder, 0o700)
    // A draft stays marked as dropped when clear fails, so the second call finishes the deletion.
    // The array is evaluated from left to right, so existsSync looks after it.
    expect([early.clear(), existsSync(folder)]).toEqual([true, false])
  },
)
