import path from 'node:path'
import { isBelow } from '@tesselwick/shared/host-path-within.ts'
import { readJsonRecordSync, updateJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { captureFor } from '../../../base/capture-exception.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'

// An agent's program may still be running when one of the person's programs opens a socket. So the folders where that happened before are
// closed from the start.

/** Where programs keep folders of their own. These three stay open. */
const AROUND = ['.cache', '.config', '.local']
/** Of programs that read the person's typing and screen, or control what they run. */
const KNOWN = ['.cache/albert', '.cache/at-spi', '.cache/ibus', '.cache/speech-dispatcher']

const MOST_REMEMBERED = 100
const RememberedSchema = z.object({ folders: z.array(z.string()).catch([]) })
let remembered: { file: string; folders: readonly string[] } | undefined

/** The folders of the person's programs in which sockets are open now or were earlier. */
export function socketFolders(home: string, sockets: readonly string[]): string[] {
  // No agent can write there.
  const file = path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).sandbox, 'socket-folders.json')
  if (remembered?.file !== file) {
    const read = readJsonRecordSync(file)
    remembered = { file, folders: RememberedSchema.parse(read.kind === 'read' ? read.record : {}).folders }
  }
  const around = AROUND.map((name) => path.join(home, name))
  const now = sockets
    .map((socket) => path.dirname(socket))
    .filter((folder) => around.some((each) => isBelow(each, folder)) && !isBelow(getWorkspaceConfig().userDataDir, folder))
  const all = [...new Set([...now, ...remembered.folders])]
  if (all.length > remembered.folders.length) {
    remembered = { file, folders: all.slice(0, MOST_REMEMBERED) }
    remember(remembered)
  }
  return [...KNOWN.map((name) => path.join(home, name)), ...all]
}

function remember({ file, folders }: NonNullable<typeof remembered>): void {
  try {
    updateJsonRecordSync(file, () => ({ folders }))
  } catch (error) {
    // They are still known until the app ends.
    captureFor('shell')(error)
  }
}
