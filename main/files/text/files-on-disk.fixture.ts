/*
 * Lets tests use the file procedures as an editor would, but calls them directly in the same
 * process. Importing it registers hooks that set the configuration before the tests and clear it
 * afterwards. The disk and the temporary folder are shared by all tests of the importing file.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { call } from '@orpc/server'
import { afterAll, beforeAll } from 'vitest'
import type { TextEdit } from '../../../src/shared/text-edits.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { createDisk } from '../disk/disk.ts'
import { createFileProcedures } from './procedures.ts'

type Save = { path: string; content: string | TextEdit[]; baseVersion?: string; knownAt?: string }

const disk = createDisk()
const own = mkdtempSync(path.join(tmpdir(), 'tesselwick-own-'))
// Both folders are the temporary one, so the app's own data stays apart from that of a real
// installation.
beforeAll(() => setWorkspaceConfig({ rootDir: own, userDataDir: own } as WorkspaceConfig))
afterAll(() => {
  setWorkspaceConfig(undefined)
  disk.end()
  rmSync(own, { recursive: true })
})
const viewRule = () => ({ refused: [], viewable: [], work: [] })
/**
 * Leftovers are accepted but not recorded.
 */
const procedures = createFileProcedures({ disk, viewRule, leftovers: { add() {}, remove() {} } as never })
const context = {} as ProcedureContext

/** The requests of an editor to the main process, handled in the test's process. */
export const filesOnDisk = {
  read: (at: string) => call(procedures.read, { path: at }, { context }),
  readNewer: (at: string, version: string, knownAt?: string) => call(procedures.readNewer, { path: at, version, knownAt }, { context }),
  write: (save: Save) => call(procedures.write, save, { context }),
  async movedTo(at: string, open: { since: number; version: string; knownAt: string }) {
    const moved = await call(procedures.moved, { path: at, open }, { context })
    // The move may be that of a folder above the file, so only the beginning of the path is
    // exchanged: if `/a/b` became `/a/c`, then `/a/b/x.txt` gives `/a/c/x.txt`.
    return moved ? moved.to + at.slice(moved.from.length) : undefined
  },
  // Only one path is asked about, so any entry in the list means that this one is missing.
  isMissing: async (at: string) => (await call(procedures.missing, { paths: [at] }, { context })).missing.length > 0,
  isBeingWritten: (at: string) => call(procedures.isBeingWritten, { path: at }, { context }),
  isCheckedOut: (at: string) => call(procedures.isCheckedOut, { path: at }, { context }),
  writingSince: (at: string) => call(procedures.writingSince, { path: at }, { context }),
}
