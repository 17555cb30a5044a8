import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { spawnAgentBrowser } from './run.ts'
import { agentBrowserSocketDir, agentBrowserSocketRoot } from './places.ts'

// The program keeps a daemon for each session that uses it. The daemon holds what the session knows of its pages.

/** A daemon exits by itself after this long without use. */
export const AGENT_BROWSER_IDLE_TIMEOUT_MS = 30 * 60_000

const PID_FILE = /^(.+)\.pid$/

/** Stops the daemons of sessions. Their tabs stay open. */
export async function closeAgentBrowserSessionsForSessions(sessionIds: readonly SessionId[]): Promise<void> {
  const socketDir = agentBrowserSocketDir()
  await Promise.all(sessionIds.filter((id) => daemonPid(socketDir, id) !== undefined).map((id) => closeDaemon(socketDir, id)))
}

/** Stops the daemons of app processes that ended without cleaning up. */
export async function closeAgentBrowserSessionsOfEndedApps(): Promise<void> {
  const root = agentBrowserSocketRoot()
  const left = namesIn(root).filter((name) => /^[1-9]\d*$/.test(name) && !isProcess(Number(name)))
  await Promise.all(left.map((name) => closeSocketDir(path.join(root, name))))
}

/** Stops all daemons of a folder and deletes it. */
export async function closeSocketDir(socketDir: string): Promise<void> {
  const names = namesIn(socketDir).flatMap((file) => PID_FILE.exec(file)?.[1] ?? [])
  await Promise.all(names.filter((name) => daemonPid(socketDir, name) !== undefined).map((name) => closeDaemon(socketDir, name)))
  await rm(socketDir, { recursive: true, force: true })
}

export function daemonPid(socketDir: string, name: string): number | undefined {
  try {
    const pid = Number(readFileSync(path.join(socketDir, `${name}.pid`), 'utf8'))
    return pid > 0 && isProcess(pid) && (process.platform === 'win32' || existsSync(path.join(socketDir, `${name}.sock`))) ? pid : undefined
  } catch {
    return undefined // It has never run, or has ended.
  }
}

/** A daemon that doesn't answer in time exits by itself later. */
const CLOSE_WITHIN_MS = 5000

async function closeDaemon(socketDir: string, name: string): Promise<void> {
  try {
    await spawnAgentBrowser({
      args: ['close', '--session', name],
      subcommand: 'close',
      cwd: socketDir,
      env: { AGENT_BROWSER_IDLE_TIMEOUT_MS: String(AGENT_BROWSER_IDLE_TIMEOUT_MS), AGENT_BROWSER_SOCKET_DIR: socketDir },
      stateDir: socketDir,
      signal: AbortSignal.timeout(CLOSE_WITHIN_MS),
    })
  } catch {
    // As above.
  }
}

function isProcess(pid: number): boolean {
  try {
    process.kill(pid, 0)
    return true
  } catch (error) {
    // EPERM means that the process runs, but belongs to another user.
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return [] // The folder doesn't exist yet.
  }
}
