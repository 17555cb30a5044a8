import path from 'node:path'
import { folderForSockets } from '@tesselwick/desktop/launches/claim-place.ts'
import { homeDataLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'

// Whoever reaches a daemon's socket drives its tabs. The app's data in the home folder is closed to agents and their programs, and
// so is what stands in for it where its path is too long for a socket.

/** A browser that the program starts makes the one that lies deepest. */
const BYTES_BEHIND_ROOT = '/4194304/org.chromium.Chromium.abcdef/SingletonSocket'.length

/** One folder for each process of the app, named by its id. */
export function agentBrowserSocketRoot(home?: string): string {
  const { dataDir } = homeDataLayout(home)
  return path.join(folderForSockets(dataDir, '/browser'.length + BYTES_BEHIND_ROOT), 'browser')
}

/** The sockets of the daemons that this process started. */
export const agentBrowserSocketDir = (): string => path.join(agentBrowserSocketRoot(), String(process.pid))

/** Where the program works on copies of agents' files. */
export const agentFileCopies = (): string => path.join(agentBrowserSocketDir(), 'copies')

/** Where it puts a session's pictures that were given no place, before the agent finds them among its temporary files. */
export const agentPictures = (sessionId: SessionId): string => path.join(agentBrowserSocketDir(), 'pictures', sessionId)

/** The folder of a session's pictures among the agent's temporary files. */
export const keptPicturesName = (sessionId: SessionId): string => `agent-browser-${sessionId}`
