import path from 'node:path'
import { folderForSockets } from '@tesselwick/desktop/launches/claim-place.ts'
import { homeDataLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

// Anyone who can reach a daemon's socket can drive its tabs. So the sockets are in the app's data in the home folder, which is closed to
// agents and their programs, or in an equally closed folder if that path is too long for a socket.

/** The longest path below the root: a socket made by a browser that the program starts. */
const BYTES_BEHIND_ROOT = '/4194304/org.chromium.Chromium.abcdef/SingletonSocket'.length

/** Holds one folder for each process of the app, named by its process id. */
export function agentBrowserSocketRoot(home?: string): string {
  const { dataDir } = homeDataLayout(home)
  return path.join(folderForSockets(dataDir, '/browser'.length + BYTES_BEHIND_ROOT), 'browser')
}

/** The sockets of the daemons that this process started. */
export const agentBrowserSocketDir = (): string => path.join(agentBrowserSocketRoot(), String(process.pid))

/** Holds the copies of agents' files that the program works on. */
export const agentFileCopies = (): string => path.join(agentBrowserSocketDir(), 'copies')

/** Where the program saves a session's pictures if the agent named no path. They are then moved to the agent's temporary files. */
export const agentPictures = (sessionId: SessionId): string => path.join(agentBrowserSocketDir(), 'pictures', sessionId)

/** The name of a session's picture folder among the agent's temporary files. */
export const keptPicturesName = (sessionId: SessionId): string => `agent-browser-${sessionId}`
