import path from 'node:path'
import { homeDataLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'

// Whoever reaches a daemon's socket drives its tabs. The app's data in the home folder is closed to agents and their programs, and
// its path is short enough for a socket.

/** One folder for each process of the app, named by its id. */
export const agentBrowserSocketRoot = (): string => path.join(homeDataLayout().dataDir, 'browser')

/** The sockets of the daemons that this process started. */
export const agentBrowserSocketDir = (): string => path.join(agentBrowserSocketRoot(), String(process.pid))
