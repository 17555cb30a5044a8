import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { chatTempsDirIn } from '@tesselwick/workspace/lib/files/open-places.ts'
import { readJsonRecord, updateJsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { placeNow } from '../../base/files/moves.ts'
import { realPathThroughMissing } from '../../base/files/moves/moved-path.ts'
import { followPersonsFiles } from '../../base/files/persons-files.ts'
import { notedHere } from '../../base/noted-here.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'

// What the person has written in is theirs, also among a chat's temporary files. The record has the paths relative to the folder of these.

const record = () => notedHere('written-temp-files.json')
const tempsDir = () => chatTempsDirIn(getWorkspaceConfig().workspaceMachineDir)

/** Notes which of the chats' temporary files the person saves. Call the returned function to stop. */
export function followPersonsTempFiles(): () => void {
  const noted = new Set<string>()
  return followPersonsFiles(({ at }) => {
    if (noted.has(at)) return
    const [temps, real] = [tempsDir(), at].map(realPathThroughMissing)
    if (!isBelow(temps, real)) return
    noted.add(at)
    updateJsonRecord(record(), () => ({ [path.relative(temps, real)]: true })).catch((error: unknown) => {
      noted.delete(at)
      captureFor('program-folders')(error)
    })
  })
}

/** Where these files are now. Rejects if that can't be read, so that nothing is deleted by mistake. */
export async function personsTempFiles(): Promise<string[]> {
  const read = await readJsonRecord(record())
  if (read.kind === 'unreadable') throw new Error('The record of temporary files can’t be read', { cause: read.cause })
  const [temps, real] = [tempsDir(), realPathThroughMissing(tempsDir())]
  const names = read.kind === 'read' ? Object.keys(read.record) : []
  return names.map((name) => path.join(temps, path.relative(real, placeNow(path.join(real, name)))))
}
