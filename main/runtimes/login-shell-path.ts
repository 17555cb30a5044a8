import type { ChildProcessByStdio } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { Socket } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import type { Readable } from 'node:stream'
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { startProgram } from '@tesselwick/shared/processes/start-program.ts'
import { writeWholeFile } from '../base/files/write-whole-file.ts'

// An app started from the desktop doesn't have the PATH of the person's terminal. Their login shell knows it.

const SHELL_PATH_TIMEOUT_MS = 10_000

type Environment = Record<string, string | undefined>

type LoginShellPathServices = {
  /** Keeps the shell's answer for the next launch. */
  cacheFile: string
  log: (words: string) => void
  /**
   * The folder of the app's own programs, which the app puts at the front itself. If the app restarted itself, it is already on the PATH.
   */
  ownFolder: string
  shell?: string
  timeoutMs?: number
  environment?: Environment
  platform?: NodeJS.Platform
}

let ready: Promise<void> = Promise.resolve()

/** Settles once the login shell's PATH is in use, or the attempt was given up. */
export const shellPathReady = (): Promise<void> => ready

/**
 * Gives this process the PATH that the login shell had at the last launch, and asks the shell again in the background. Call it before the
 * app puts its own folders at the front.
 */
export function startLoginShellPath({
  cacheFile,
  environment = process.env,
  log,
  ownFolder,
  platform = process.platform,
  shell = loginShell(environment, platform),
  timeoutMs = SHELL_PATH_TIMEOUT_MS,
}: LoginShellPathServices): void {
  if (platform === 'win32') return
  const withoutOwn = (list: string) =>
    foldersOf(list)
      .filter((folder) => folder !== ownFolder)
      .join(path.delimiter)
  const launchPath = withoutOwn(environment['PATH'] ?? '')
  const saved = withoutOwn(savedPath(cacheFile))
  const first = saved ? joined(saved, launchPath) : joined(launchPath, ...commonProgramDirs(platform))
  environment['PATH'] = first
  ready = (async () => {
    const started = Date.now()
    const read = await readLoginShellPath({ ...environment, PATH: launchPath }, shell, timeoutMs)
    if ('error' in read) return log(`Login shell PATH not read, keeping ${saved ? 'the saved one' : 'the fallback'}: ${read.error}`)
    environment['PATH'] = applyShellPath({ now: environment['PATH'] ?? '', first, launchPath, shellPath: read.path })
    log(`Login shell PATH read from ${shell} in ${Date.now() - started} ms`)
    if (read.path === saved) return
    try {
      writeWholeFile(cacheFile, read.path)
    } catch (error) {
      log(`Could not save the login shell PATH: ${messageOf(error)}`)
    }
  })()
}

function savedPath(file: string): string {
  try {
    return readFileSync(file, 'utf8').trim()
  } catch {
    // There is no answer from an earlier launch.
    return ''
  }
}

/** Joins lists of folders, and keeps only the first mention of each folder. */
const joined = (...lists: string[]) => [...new Set(lists.flatMap(foldersOf))].join(path.delimiter)
const foldersOf = (list: string) => list.split(path.delimiter).filter(Boolean)

/** Inserts the shell's folders. What the app has put at the front since the start stays there, and nothing of its original PATH is lost. */
function applyShellPath({ first, launchPath, now, shellPath }: { now: string; first: string; launchPath: string; shellPath: string }) {
  const before = new Set(foldersOf(first))
  const folders = foldersOf(now)
  const end = folders.findIndex((folder) => before.has(folder))
  return joined(folders.slice(0, end < 0 ? undefined : end).join(path.delimiter), shellPath, launchPath)
}

/** The usual folders for installed programs, used at the first launch from the desktop. */
const commonProgramDirs = (platform: NodeJS.Platform) => [
  ...(platform === 'darwin' ? ['/opt/homebrew/bin', '/opt/homebrew/sbin'] : []),
  '/usr/local/bin',
  '/usr/bin',
  '/bin',
  '/usr/sbin',
  '/sbin',
  path.join(os.homedir(), '.local/bin'),
]

function loginShell(environment: Environment, platform: NodeJS.Platform): string {
  const otherwise = platform === 'darwin' ? '/bin/zsh' : '/bin/sh'
  try {
    return os.userInfo().shell || environment['SHELL'] || otherwise
  } catch {
    // The system has no record of this user.
    return environment['SHELL'] || otherwise
  }
}

const MARK = '__TESSELWICK_PATH__'
/** Starts the shell both as a login shell and as an interactive one, since people set their PATH in the files of either. */
const SHELL_ARGS = ['-l', '-i', '-c', `printf '%s' '${MARK}'; /usr/bin/env; printf '%s' '${MARK}'`]

/** Asks a shell for its PATH. Never rejects. */
function readLoginShellPath(environment: Environment, shell: string, timeoutMs: number): Promise<{ path: string } | { error: string }> {
  return new Promise((resolve) => {
    const child = startProgram(shell, SHELL_ARGS, {
      // Startup files run programs too. A relative folder that they put on the PATH must not lead to where the app was started.
      cwd: os.homedir(),
      // Lets everything that the shell's startup files start be ended with it.
      detached: true,
      env: { ...environment, DISABLE_AUTO_UPDATE: 'true' },
      stdio: ['ignore', 'pipe', 'ignore'],
    }) as ChildProcessByStdio<null, Readable, null>
    const kill = () => {
      try {
        if (child.pid !== undefined) process.kill(-child.pid, 'SIGKILL')
      } catch {
        // The shell has already ended.
      }
    }
    const answer = (outcome: { path: string } | { error: string }) => {
      clearTimeout(timer)
      process.off('exit', kill)
      resolve(outcome)
    }
    const timer = setTimeout(() => {
      kill()
      child.stdout.destroy()
      answer({ error: `${shell} did not print its PATH within ${timeoutMs} ms` })
    }, timeoutMs)
    process.once('exit', kill)
    let output = ''
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      output += text
      const found = output.split(MARK).length > 2 ? parseShellPath(output) : undefined
      if (!found) return
      // A program left running by a profile keeps the output open. That must not keep the app from quitting.
      answer({ path: found })
      child.stdout.removeAllListeners('data').resume()
      if (child.stdout instanceof Socket) child.stdout.unref()
    })
    child.on('error', (error) => answer({ error: `${shell} could not start: ${error.message}` }))
    child.on('close', (code, signal) => {
      const found = parseShellPath(output)
      answer(found ? { path: found } : { error: `${shell} printed no PATH (exit ${code ?? signal})` })
    })
  })
}

/** Finds the answer in the output. A profile may print anything around it. */
function parseShellPath(output: string): string | undefined {
  const [, environment] = output.split(MARK)
  return environment === undefined ? undefined : /^PATH=(.+)$/m.exec(environment)?.[1]
}
