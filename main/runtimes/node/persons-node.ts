import { realpathSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import type { SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { entriesNow } from '../../permissions/places/host-paths.ts'
import { programSearchPath } from '../../shell/launch/command-context.ts'
import { inheritedEnv } from '../../shell/launch/inherited-env.ts'
import { launchNative } from '../../shell/launch/launch-native.ts'
import { programsOnPath } from '../../shell/launch/path-programs/search.ts'
import { readToEnd } from '../../shell/launch/run-native.ts'
import { hostPathIn } from '../../shell/paths/layout.ts'
import { mayReadIn } from '../../shell/paths/refusals.ts'
import { readSmallFile } from '../../shell/paths/small-file.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import { nativeReachFor } from '../../shell/sandbox/native-reach.ts'
import type { ChatShell, ShellOptions } from '../../shell/worker/shell-options.ts'

// Agents' commands run with the app's own Node.js. The person's project can be made for another one: its tests can fail here for that reason
// alone, and packages that were compiled for theirs don't load.

const RUNS_NODE = /^(?:node|npm|npx|pnpm|pnpx|yarn)$|node_modules/
/** The agent may have put another one first. */
const CHOOSES_PROGRAMS = /\bPATH=/
const OTHER_BUILD = /compiled against a different Node\.js version/

/** The agents that were told, and the projects for which there was nothing to tell. */
const told = new Set<SessionId>()
const fitting = new Set<string>()

/** Tells an agent once that its Node.js isn't the one that a project is for, and after each failure that comes of it. */
export function tellingNodeVersion(shell: ChatShell, options: ShellOptions): ChatShell {
  return {
    async exec(command, runOptions) {
      const result = await shell.exec(command, runOptions)
      if (CHOOSES_PROGRAMS.test(command) || !result.commands.some((name) => RUNS_NODE.test(name))) return result
      const isRefused = OTHER_BUILD.test(result.stderr + result.stdout)
      if (!isRefused && told.has(options.sessionId)) return result
      const note = await noteFor(command, isRefused, options)
      if (note === undefined) return result
      told.add(options.sessionId)
      return { ...result, stderr: [result.stderr, note].filter(Boolean).join('\n') }
    },
  }
}

async function noteFor(command: string, isRefused: boolean, { layout, sessionId }: ShellOptions): Promise<string | undefined> {
  const mayRead = mayReadIn(layout)
  const folder = lastFolderIn(command, (place) => hostPathIn(layout, shellPath(place)), layout.chat.hostRoot)
  const textOf = (file: string) => (mayRead(file) ? smallText(file) : undefined)
  const project = foldersFrom(folder).find((each) => textOf(path.join(each, 'package.json')) !== undefined)
  const key = `${sessionId}\0${project}`
  if (!isRefused && (project === undefined || fitting.has(key))) return undefined
  const wanted = project === undefined ? undefined : wantedVersion(project, textOf)
  const theirs = await personsNode(wanted?.major, project ?? folder, layout)
  if (!isRefused && !wanted && (!theirs || majorOf(theirs.version) === OWN_MAJOR)) {
    fitting.add(key)
    return undefined
  }
  const way = theirs
    ? `To install, build and test with the user's own ${theirs.version}, put it first: \`PATH="${shellPath(path.dirname(theirs.program))}:$PATH" npm test\`.`
    : 'The user has no other one that you can run; tell them if it matters.'
  if (isRefused)
    return `[The package was compiled for another Node.js than ${OWN}, which runs here. Don't compile it anew: it would fail for the user. ${way}]`
  return `[Node.js ${OWN} runs here, Tesselwick's own${wanted ? `; ${wanted.by} asks for ${wanted.range}` : ''}. ${way}]`
}

const OWN = process.versions.node
const majorOf = (version: string) => Number(/\d+/.exec(version)?.[0])
const OWN_MAJOR = majorOf(OWN)

/** The folder in which the last part of a command runs, as far as its text tells. */
function lastFolderIn(command: string, hostPathOf: (place: string) => string, start: string): string {
  const named = command.matchAll(/(?:(?:^|[\n;&|({])\s*(?:cd|pushd)|\s(?:-C|--dir|--prefix))[\s=]+("[^"]+"|'[^']+'|[^\s;&|)]+)/g)
  return Array.from(named, ([, word]) => word.replace(/^["']|["']$/g, '').replace(/^\$\{?HOME\}?/, '~')).reduce(
    (at, place) => hostPathOf(path.resolve(at, expandHomePath(place, os.homedir()))),
    start,
  )
}

const foldersFrom = (folder: string): string[] => (path.dirname(folder) === folder ? [] : [folder, ...foldersFrom(path.dirname(folder))])

function smallText(file: string): string | undefined {
  try {
    return readSmallFile(file, 1024 * 1024).toString('utf8')
  } catch {
    return undefined // It is missing, or nothing that a project would have there.
  }
}

type Wanted = { by: string; range: string; major: number | undefined }

/** What a project asks for, if that isn't the app's Node.js. */
function wantedVersion(project: string, textOf: (file: string) => string | undefined): Wanted | undefined {
  for (const folder of foldersFrom(project))
    for (const name of ['.nvmrc', '.node-version', '.tool-versions']) {
      const text = textOf(path.join(folder, name)) ?? ''
      const version = (name === '.tool-versions' ? /^nodejs\s+(\S+)/m : /^\s*(v?\d\S*)/).exec(text)?.[1]
      if (version !== undefined && /\d/.test(version))
        return majorOf(version) === OWN_MAJOR ? undefined : { by: name, range: version, major: majorOf(version) }
    }
  const range = /"engines"\s*:\s*\{[^}]*"node"\s*:\s*"([^"]*)"/.exec(textOf(path.join(project, 'package.json')) ?? '')?.[1]
  if (range === undefined || allowsMajor(range, OWN_MAJOR)) return undefined
  const majors = Array.from(range.matchAll(/(?:^|[\s|^~=<>])v?(\d+)/g), ([, major]) => Number(major))
  return { by: 'package.json', range, major: majors.findLast((major) => allowsMajor(range, major)) }
}

/** Whether some version with this major number is in a range as npm writes them. */
export function allowsMajor(range: string, major: number): boolean {
  return range.split('||').some((part) => {
    const limits = part.replace(/(\S+)\s+-\s+(\S+)/, '>=$1 <=$2').matchAll(/([<>]=?|[\^~=])?\s*v?(\d+)((?:\.[\dx*]+)*)\S*/g)
    return Array.from(limits).every(([, sign = '=', number, rest]) => {
      const limit = Number(number)
      if (sign.startsWith('>')) return major >= limit
      if (sign === '<') return major < limit || (major === limit && /[1-9]/.test(rest))
      return sign === '<=' ? major <= limit : major === limit
    })
  })
}

/** Where version managers keep what they installed. */
const INSTALLED = ['.nvm/versions/node', '.nodenv/versions', '.asdf/installs/nodejs', '.volta/tools/image/node']
const ANSWERS_WITHIN_MS = 10_000

/** The person's own Node.js: the one that a project asks for if they have it, or else the one that they get in a terminal. */
async function personsNode(major: number | undefined, cwd: string, layout: ShellOptions['layout']) {
  const own = realpathSync(process.execPath)
  const { nativeSandbox, runtimeDir } = getWorkspaceConfig()
  const found = await programsOnPath('node', { path: programSearchPath({}) })
  const program = found.find((each) => realpathSync(each) !== own && !each.startsWith(runtimeDir))
  const versionOf = async (asked: string) => {
    // A version manager's own program decides by the folder, and could do anything else.
    const reach = nativeSandbox ? nativeReachFor(layout.rules, layout) : null
    const signal = AbortSignal.timeout(ANSWERS_WITHIN_MS)
    const start = {
      program: asked,
      args: ['--version'],
      cwd,
      env: inheritedEnv(),
      reach,
      signal,
      stdout: 'read',
      stderr: 'ignore',
    } as const
    const { end, stdout } = await readToEnd(await launchNative(start), { isShown: false })
    return end.exitCode === 0 ? /^v(\d+\.\d+\.\d+)/.exec(stdout.bytes.toString())?.[1] : undefined
  }
  const version = program === undefined ? undefined : await versionOf(program)
  const usual = program === undefined || version === undefined ? undefined : { program, version }
  if (usual && (major === undefined || majorOf(usual.version) === major)) return usual
  for (const folder of INSTALLED.map((each) => path.join(os.homedir(), each)))
    for (const { name } of entriesNow(folder))
      if (major !== undefined && /^v?\d+\.\d+\.\d+$/.test(name) && majorOf(name) === major)
        return { program: path.join(folder, name, 'bin', 'node'), version: name.replace('v', '') }
  return usual
}
