import { stat } from 'node:fs/promises'
import path from 'node:path'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { TypedError } from '@tesselwick/workspace/lib/typed-error.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { hearDisks, isOnSilentDisk } from '../base/disks/silent-disks.ts'
import { placeNow } from '../base/files/moves.ts'
import { folderReach } from '../permissions/grants/folder-reach.ts'
import { chatRules } from '../permissions/rules/folder-rules.ts'
import { reachOf } from '../permissions/rules/reach.ts'
import { findAttached } from './attached-things.ts'
import type { SentFolder, UploadedFile } from './uploads.ts'

/** Something that a message can't take along, as the sender knows it: by its path, or pasted content by its name. */
export type NotTaken = { name: string; path?: string; cause: unknown }

/**
 * Refuses a message because of what it can't take along. The window shows the reasons on the chips, and can send the message without these.
 * Every new reason belongs here.
 */
export class NotTakenError extends TypedError.FileSystem {
  readonly left: readonly NotTaken[]

  constructor(left: readonly NotTaken[]) {
    const names = left.map(({ name }) => `“${name}”`).join(', ')
    super(`${names} can’t go along`, { cause: left[0]?.cause })
    this.left = left
  }
}

type Along = { files?: readonly UploadedFile[]; folders?: readonly SentFolder[] }

/** Finds the things attached to a chat's message where they are now, since they may have been moved or renamed after they were attached. */
export async function findAlong(
  chatId: ChatId,
  { files = [], folders = [] }: Along,
): Promise<{ files: UploadedFile[]; folders: SentFolder[] }> {
  await hearDisks([...files, ...folders].flatMap((thing) => ('path' in thing ? thing.path : [])))
  const placeOf = placesFor(chatId)
  const taking = createTaking()
  const found = {
    files: await taking.each(files, async (file) => {
      if (!('path' in file)) return file
      const at = await placeOf(file.path)
      if (!(await stat(at)).isFile()) throw withCode('EISDIR', `${at} is not a file`)
      return { ...file, filename: path.basename(at), path: at }
    }),
    folders: await taking.each(folders, async (folder) => {
      const at = await placeOf(folder.path)
      if (!(await stat(at)).isDirectory()) throw withCode('ENOTDIR', `${at} is not a folder`)
      return { ...folder, path: at }
    }),
  }
  taking.finish()
  return found
}

/** Tries each thing, so that the person learns about all those that can't go along at once. */
export function createTaking() {
  const left: NotTaken[] = []
  return {
    async each<Thing extends SentFolder | UploadedFile, Taken>(
      things: readonly Thing[],
      take: (thing: Thing) => Promise<Taken>,
    ): Promise<Taken[]> {
      const taken: Taken[] = []
      for (const thing of things) {
        try {
          taken.push(await take(thing))
        } catch (cause) {
          const name = 'filename' in thing ? thing.filename : path.basename(thing.path)
          left.push({ name, cause, ...('path' in thing && { path: thing.path }) })
        }
      }
      return taken
    },
    /** Throws if something can't go along. */
    finish(): void {
      if (left.length) throw new NotTakenError(left)
    },
  }
}

/**
 * Sending a thing opens it to the chat. The person chose it at its old place, and agents can move things too, so a move must not open what
 * lies in a closed folder.
 */
const placesFor = (chatId: ChatId) => async (given: string) => {
  if (!path.isAbsolute(given)) throw new Error(`Not an absolute path: ${given}`)
  const known = placeNow(given)
  if (isOnSilentDisk(known)) throw withCode('ETIMEDOUT', `the disk of ${known} doesn't answer`)
  const at = known === given ? await findAttached(given) : known
  if (at === given) return at
  const rules = chatRules({ chatId, folders: await folderReach(chatId) })
  if (reachOf(rules, at, 'read').level === 'never') throw new Error('it was moved to a folder that is closed to agents')
  return at
}
