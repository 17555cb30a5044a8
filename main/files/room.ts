import type { Room } from '../room.ts'
import { identityOf } from './actions/identity.ts'
import { createFileActionProcedures } from './actions/procedures.ts'
import { fileActionServices, type FileActionServices } from './actions/services.ts'
import { whenDiskAnswers } from './disk/when-disk-answers.ts'
import { finishLeftovers, type LeftoversStore } from './finder-placing/leftovers.ts'
import { createComputerProcedures } from './procedures.ts'
import { createFileProcedures } from './text/procedures.ts'

type FromAbove = Pick<FileActionServices, 'pathKey' | 'viewRule'> & { leftovers: LeftoversStore }

/** The system's trash comes up with the first window. */
const TRASH_AFTER_MS = 10_000

/** `viewRule` says which files the app shows, for the workspace that is open; `leftovers` is where unfinished copies are noted. */
export function filesRoom(above: FromAbove) {
  const services = fileActionServices(above)
  const identity = async (at: string) => {
    await whenDiskAnswers(at, services.disk)
    return identityOf(at)
  }
  const finish = () => finishLeftovers(services.leftovers, { identity, trash: services.moveToTrash })
  return {
    procedures: {
      files: { ...createFileActionProcedures(services), ...createFileProcedures(services) },
      workspace: { computer: createComputerProcedures(above.viewRule) },
    },
    // What needs the trash is left for the second time.
    starts: finish,
    follows() {
      const later = setTimeout(() => void finish(), TRASH_AFTER_MS).unref()
      return () => clearTimeout(later)
    },
  } satisfies Room
}
