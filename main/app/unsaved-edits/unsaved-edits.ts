import path from 'node:path'
import { isFull } from '@tesselwick/desktop/disk-full.ts'
import { z } from 'zod'
import { UnsavedEditsSchema } from '../../../src/shared/unsaved-edits.ts'
import type { Places } from '../../base/files/moves/move-trail.ts'
import { movedPath } from '../../base/files/moves/moved-path.ts'
import { distinct, liveRead } from '../../base/live-read.ts'
import { procedure } from '../../base/procedures.ts'
import { getUserDataDir } from '../launch/user-data-folder.ts'
import { createUnsavedStore, type UnsavedStore } from './unsaved-store.ts'

let opened: UnsavedStore | undefined
/** The folder for the app's own data is only known once the app has started. */
const store = () => (opened ??= createUnsavedStore({ folder: path.join(getUserDataDir(), 'unsaved-edits') }))

export const followMoveInUnsavedEdits = (move: Places): void => store().moved((place) => movedPath(place, move))
/** Whether edits exist only in memory, because not even the app's own data has room for them. */
export const hasUnwrittenEdits = (): boolean => opened?.hasUnwritten() ?? false

const ofId = z.object({ id: z.string() })

/** Keeps the text of open files that windows can save nowhere else. */
export const unsavedEdits = {
  /** Whether windows can write to the browser's storage. */
  hasBrowserRoom: procedure.handler(() => !isFull(getUserDataDir())),
  keep: procedure.input(UnsavedEditsSchema).handler(({ input }) => store().keep(input)),
  forget: procedure.input(ofId).handler(({ input: { id } }) => store().forget(id)),
  get: procedure.input(ofId).handler(({ input: { id } }) => store().get(id) ?? null),
  idsOf: procedure.input(z.object({ hostPath: z.string() })).handler(({ input: { hostPath } }) => store().idsOf(hostPath)),
  savable: procedure.handler(() => store().savable()),
  live: {
    /** The paths of all files with such text. */
    files: procedure.handler(({ signal }) =>
      distinct(liveRead({ changes: [(follower) => store().follow(follower)], read: () => store().files(), signal })),
    ),
  },
}
