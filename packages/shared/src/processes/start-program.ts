import {
  execFileSync,
  spawn,
  spawnSync,
  type ChildProcess,
  type SpawnOptions,
  type SpawnSyncOptionsWithStringEncoding,
} from 'node:child_process'
import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import path from 'node:path'
import { isAtOrIn } from '../host-path-within.ts'
import { joint } from '../joint.ts'

// Programs that the app itself starts run as the person, outside every sandbox. The person's PATH may have folders in which agents write,
// such as a project's `node_modules/.bin`. A program there would get out of its sandbox simply by being named `rm`. So the app looks for
// programs only where no agent can have put any, and so do the programs that it starts.

type AroundPrograms = {
  /** Whether any agent can write to a place, or decide where it leads. */
  agentsMayWrite: (place: string) => boolean
  /** The folder that the app itself has put in front of the person's PATH. */
  ownFolder: () => string | undefined
}
/** What the main process knows of agents and folders. */
export const aroundPrograms = joint<AroundPrograms>('aroundPrograms', { agentsMayWrite: () => false, ownFolder: () => undefined })

/** These belong to the system. If an agent could write there, nothing would help. The first is named for programs that are missing. */
const SYSTEM_FOLDERS =
  process.platform === 'win32'
    ? [path.win32.join(process.env['SystemRoot'] ?? 'C:\\Windows', 'System32')]
    : ['/usr/bin', '/bin', '/usr/sbin', '/sbin']
const isSystems = (place: string) =>
  process.platform === 'win32' ? isAtOrIn(path.dirname(SYSTEM_FOLDERS[0]), place) : SYSTEM_FOLDERS.includes(path.resolve(place))

/** Those folders of a PATH in which the app looks for programs. Never empty, since a shell would then look in its working folder. */
export function appPath(searchPath = process.env['PATH'] ?? ''): string {
  const { agentsMayWrite } = aroundPrograms()
  const folders = [...new Set(searchPath.split(path.delimiter))].filter(
    (folder) => path.isAbsolute(folder) && (isSystems(folder) || !agentsMayWrite(folder)),
  )
  return (folders.length > 0 ? folders : SYSTEM_FOLDERS).join(path.delimiter)
}

/** The person's own PATH, for what they open from the app, such as an editor. */
export function personsPath(searchPath = process.env['PATH'] ?? ''): string {
  const own = aroundPrograms().ownFolder()
  const folders = searchPath.split(path.delimiter).filter((folder) => folder && folder !== own)
  return folders.join(path.delimiter)
}

const EXTENSIONS = ['.exe', '.com', '.cmd', '.bat']

/** The full path of a program that the app may start; undefined if it is missing, or only there where agents can write. */
export const findProgram = (name: string, searchPath?: string): string | undefined => findIn(appPath(searchPath), name)

function findIn(folders: string, name: string): string | undefined {
  const names = process.platform === 'win32' && !path.extname(name) ? EXTENSIONS.map((extension) => name + extension) : [name]
  const own = aroundPrograms().ownFolder()
  for (const folder of folders.split(path.delimiter)) {
    const file = names.map((each) => path.join(folder, each)).find(isProgram)
    // The app's own links lead to what it ships with.
    if (file && (folder === own || isSystems(folder) || !aroundPrograms().agentsMayWrite(file))) return file
  }
  return undefined
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false // It is missing or can't be run.
  }
}

type Start = {
  /** By default, the app's own environment. Its PATH is narrowed in any case. */
  env?: NodeJS.ProcessEnv | undefined
  /** By default, the person's home folder, or for what they open the one in which the app was started. */
  cwd?: string | URL | undefined
  /** Set for what the person opens. It gets their own PATH. */
  isPersons?: boolean | undefined
}

/** What to start for a program's name or full path, and with which environment. A missing program then fails to start as usual. */
function prepared<Options extends Start>(program: string, { isPersons, ...options }: Options) {
  const env = options.env ?? process.env
  const searchPath = env['PATH'] ?? process.env['PATH']
  const folders = appPath(searchPath)
  const isName = path.basename(program) === program
  return {
    file: isName ? (findIn(folders, program) ?? path.join(SYSTEM_FOLDERS[0], program)) : path.resolve(program),
    options: {
      windowsHide: true,
      ...options,
      cwd: options.cwd ?? (isPersons ? undefined : ownStartFolder()),
      env: { ...env, PATH: isPersons ? personsPath(searchPath) : folders },
    },
  }
}

/**
 * Where the app was started, an agent may have put settings that programs read from their working folder. Version managers, for example, look
 * there for which `ffmpeg` to start.
 */
function ownStartFolder(): string {
  const home = homedir()
  return existsSync(home) ? home : path.parse(home).root
}

/** Like `spawn` of Node.js. */
export function startProgram(program: string, args: readonly string[], given: SpawnOptions & Start = {}): ChildProcess {
  const { file, options } = prepared(program, given)
  return spawn(file, args, options)
}

/** Runs a program while everything waits for it, like `spawnSync` of Node.js. */
export function runProgramNow(program: string, args: readonly string[], given: Partial<SpawnSyncOptionsWithStringEncoding> & Start = {}) {
  const { file, options } = prepared(program, given)
  return spawnSync(file, args, { encoding: 'utf8', ...options })
}

/** The output of a program for which everything waits. Throws if it fails. */
export function outputNow(program: string, args: readonly string[], given: { timeout: number } & Start): string {
  const { file, options } = prepared(program, given)
  return execFileSync(file, args, { ...options, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })
}
