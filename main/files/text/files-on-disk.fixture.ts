import { call } from '@orpc/server'
import { afterAll } from 'vitest'
import type { TextEdit } from '../../../src/shared/text-edits.ts'
import type { ProcedureContext } from '../../base/procedures.ts'
import { createDisk } from '../disk/disk.ts'
import { createFileProcedures } from './procedures.ts'

type Save = { path: string; content: string | TextEdit[]; baseVersion?: string; movedFrom?: string }

const disk = createDisk()
afterAll(disk.end)
const viewRule = () => ({ refused: [], viewable: [], work: [] })
const procedures = createFileProcedures({ disk, viewRule, leftovers: { add() {}, remove() {} } as never })
const context = {} as ProcedureContext

/** The requests of an editor to the main process, handled in the test's process. */
export const filesOnDisk = {
  read: (at: string) => call(procedures.read, { path: at }, { context }),
  readNewer: (at: string, version: string, movedFrom?: string) => call(procedures.readNewer, { path: at, version, movedFrom }, { context }),
  write: (save: Save) => call(procedures.write, save, { context }),
  isMissing: async (at: string) => (await call(procedures.missing, { paths: [at] }, { context })).missing.length > 0,
  isBeingWritten: (at: string) => call(procedures.isBeingWritten, { path: at }, { context }),
  isCheckedOut: (at: string) => call(procedures.isCheckedOut, { path: at }, { context }),
}
