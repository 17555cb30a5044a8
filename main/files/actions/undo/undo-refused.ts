import path from 'node:path'
import { identityOf, isFreeFor, isSameFileIdentity, type FileIdentity } from '../../../base/files/identity.ts'

/** An undo that was refused. The message is for the person. If it was refused `for good`, it can never be done. */
export class UndoRefusedError extends Error {
  override readonly name = 'UndoRefusedError'
  /** The thing has changed since. If false, the person can clear the way and try again. */
  readonly permanent: boolean

  constructor(message: string, lasts: 'for now' | 'for good', cause?: unknown) {
    super(message, { cause })
    this.permanent = lasts === 'for good'
  }
}

/** Refuses for good if the thing is no longer the one that the action left. */
export async function refuseChanged(at: string, identity: FileIdentity, since: 'moved' | 'made' | 'renamed'): Promise<void> {
  if (isSameFileIdentity(await identityOf(at), identity)) return
  throw new UndoRefusedError(`“${path.basename(at)}” has been moved or replaced since it was ${since}.`, 'for good')
}

/** Refuses for good if there is no folder to go back to, so that earlier actions can still be undone. */
export async function refuseIfFolderGone(from: string, then = ''): Promise<void> {
  // The trailing `.` tells a folder from a file that has its name now.
  if (await identityOf(`${path.dirname(from)}${path.sep}.`)) return
  throw new UndoRefusedError(`The folder “${path.basename(from)}” was in is gone.${then && ` ${then}`}`, 'for good')
}

export async function refuseTaken(at: string, identity: FileIdentity, then = ''): Promise<void> {
  if (await isFreeFor(at, identity)) return
  throw new UndoRefusedError(`Something named “${path.basename(at)}” is already there.${then && ` ${then}`}`, 'for now')
}
