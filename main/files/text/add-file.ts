import { randomUUID } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { copyToNewFile } from '@tesselwick/workspace/lib/files/copy-file.ts'
import { removeHeld, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { openFileAt } from '@tesselwick/workspace/lib/files/judged-file.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { writeFile } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { refuseNoName } from '../actions/file-actions.ts'
import { renameExclusive } from '../actions/exclusive-rename/exclusive-rename.ts'
import { PLACING_PREFIX } from '../../base/files/passing-names.ts'
import { atPersonsPlace } from '../../permissions/places/persons-place.ts'
import { fittingName } from '../../base/files/fitting-name.ts'
import { numberedName, splitName } from '../finder-placing/names.ts'
import type { Leftovers } from '../finder-placing/leftovers.ts'
import { reach, type TextServices } from './text-files.ts'

type AddedFile = { folder: string } & ({ from: string } | { name: string; content: Uint8Array })

type AddServices = TextServices & { leftovers: Leftovers }

/** Puts a file beside the document that shows it, under a free name. If the file is already there or in a folder below, it is used as it is. */
export async function addFile(added: AddedFile, services: AddServices): Promise<{ path: string }> {
  const folder = await reach(added.folder, services)
  if ('name' in added) {
    refuseNoName(added.name, services.platform)
    return place(folder, added.name, ({ at }) => writeFile(at, added.content), services)
  }
  const from = await reach(added.from, services)
  if (!(await services.disk.look('regularFile', { at: from }))) throw new Error('This is not a file')
  if (isAtOrIn(await realpath(folder), await realpath(path.dirname(from)))) return { path: from }
  await using file = await atPersonsPlace(from, openFileAt, { follow: true })
  return await place(folder, path.basename(from), (staging) => copyToNewFile(file, staging), services)
}

/** Writes the file under a temporary name, so that nobody finds it before it is complete. */
async function place(
  folder: string,
  name: string,
  fill: (staging: Place) => Promise<void>,
  { leftovers }: AddServices,
): Promise<{ path: string }> {
  const staging = path.join(folder, PLACING_PREFIX + randomUUID())
  leftovers.add({ identity: null, kind: 'staging', path: staging })
  try {
    await atPersonsPlace(staging, fill)
    return { path: await placeUnderFreeName(staging, folder, name) }
  } finally {
    // If the file got its name, nothing is left here.
    await atPersonsPlace(staging, async ({ at }) => removeHeld(at)).catch(() => {}) // The folder no longer exists.
    leftovers.remove(staging)
  }
}

async function placeUnderFreeName(staging: string, folder: string, name: string): Promise<string> {
  const { extension, stem } = splitName(name, false)
  for (let number = 1; ; number++) {
    const to = path.join(folder, number === 1 ? name : fittingName(stem, (fitting) => numberedName(fitting, number) + extension))
    try {
      await renameExclusive(staging, to)
      return to
    } catch (error) {
      if (codeOf(error) !== 'EEXIST') throw error
    }
  }
}
