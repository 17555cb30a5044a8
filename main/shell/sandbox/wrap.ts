import { homedir } from 'node:os'
import path from 'node:path'
import { fstatSync, readlinkSync } from 'node:fs'
import type { CommandRun } from '@tesselwick/workspace/lib/agent-tools/command-run.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { recordProgramStart } from '../command-runs.ts'
import { placePaths } from '../../permissions/places/places.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { currentCall, type NativeReach } from '../../base/turns/call-context.ts'
import { bubblewrapStart, type SandboxServices, type SandboxStart } from './bubblewrap/arguments.ts'
import { stillListening } from './bubblewrap/listening-sockets.ts'
import { BUBBLEWRAP, bubblewrapFeatures, bubblewrapState, isBubblewrapInstalled } from './bubblewrap/state.ts'
import { CHANNEL_TOKEN_VARIABLE } from '../launch/script-channel.ts'
import { inheritedEnv } from '../launch/inherited-env.ts'
import { pathInSandbox } from '../paths/sandbox-paths.ts'
import { mxcLaunch } from './mxc/launch.ts'
import { mxcPolicyFor } from './mxc/policy.ts'
import { mxcRequestsDir, mxcState } from './mxc/state.ts'
import { seatbeltState, underProfile } from './seatbelt/launch.ts'
import { seatbeltProfile } from './seatbelt/profile.ts'
import { accessBy } from './held-places.ts'

/** What to start so that a program is held to its reach. */
export type WrappedCommand =
  | {
      kind: 'sandboxed'
      file: string
      args: string[]
      reach: NativeReach
      /** What to start it with: the launcher itself runs unheld, and must take nothing from the program's own. */
      env: Record<string, string>
      /** Open descriptors for the sandbox, from `FIRST_SANDBOX_DESCRIPTOR` on; whoever starts the program closes them. */
      descriptors: number[]
      /** Of a sandbox that is made anew for each program, from what lies on the disk in that moment. */
      made?: Pick<SandboxStart, 'clearUp' | 'listening' | 'narrowed'>
      /** The sandbox opens the program's input by its name: the descriptor must not come in. */
      opensInput?: true
      /** The program's errors go where its output goes, whatever it is started with. */
      joinsErrors?: true
      /** Holds the program's environment until the sandbox has read it; whoever starts the program deletes it. */
      requestFile?: string
    }
  /** `unheld`: the reach that no sandbox held. */
  | { kind: 'unwrapped'; file: string; args: string[]; unheld?: NativeReach }

/** A program that did not run for want of a sandbox. */
export class NativeSandboxUnavailableError extends Error {
  override readonly name = 'NativeSandboxUnavailableError'
  constructor(program: string) {
    super(
      `${path.basename(program)} did not run: no sandbox holds programs to the permission settings on this computer, and Tesselwick runs none without one unless the person allows it. Settings › Permissions says why and has the switch; tell them, and don't look for another way to run it. The shell's own commands and your file tools still work.`,
    )
  }
}

type WrapServices = Pick<SandboxServices, 'cwd' | 'env' | 'isAwaited'> & {
  /** The same program's last try, whose sandbox did not come to stand. */
  before?: WrappedCommand | undefined
  /** An open descriptor that it is to read. */
  input?: number | undefined
  /** Its errors go where its output goes, and the sandbox's own do not. */
  joinsErrors?: boolean | undefined
  /** On Windows: the arguments are quoted as the program wants them. */
  isVerbatim?: boolean | undefined
}

/**
 * Wraps a program for the sandbox that works here. Without a reach it is held to that of the call in which this
 * runs; `null` runs it outside. Throws `NativeSandboxUnavailableError`.
 */
export function wrapNativeCommand(
  program: string,
  args: readonly string[],
  reach: NativeReach | null | undefined = currentCall().nativeReach,
  services: WrapServices = {},
): WrappedCommand {
  // The app's own program may lie in a folder that is closed to the agent.
  const held = reach && program === process.execPath ? { ...reach, readOnly: [...reach.readOnly, program] } : reach
  const wrapped: WrappedCommand = held ? wrap(program, args, held, services) : { kind: 'unwrapped', file: program, args: [...args] }
  if (!services.before) recordProgramStart(program, reach === null ? 'skipped' : sandboxOf(wrapped))
  return wrapped
}

function sandboxOf({ kind }: WrappedCommand): NonNullable<CommandRun['sandbox']> {
  if (kind === 'unwrapped') return 'none'
  return process.platform === 'darwin' ? 'seatbelt' : process.platform === 'win32' ? 'mxc' : 'bwrap'
}

/** A program that does not exist is wrapped like any other: it could appear before it is started. */
function wrap(
  program: string,
  args: readonly string[],
  reach: NativeReach,
  { before, input, isAwaited, isVerbatim, joinsErrors, ...inside }: WrapServices,
): WrappedCommand {
  const seatbelt = seatbeltState()
  if (seatbelt === 'works') {
    // What the system loads into each program would be loaded into the launcher first.
    const env = Object.fromEntries(Object.entries(inside.env ?? {}).filter(([name]) => !name.startsWith('DYLD_')))
    return { kind: 'sandboxed', ...underProfile(seatbeltProfile(reach), program, args), reach, env, descriptors: [] }
  }
  const mxc = mxcState()
  const launcher = getWorkspaceConfig().mxcExecPath
  if (mxc === 'works' && launcher) {
    const { cwd, env = {} } = inside
    const isPrivate = CHANNEL_TOKEN_VARIABLE in env
    const held = { policy: mxcPolicyFor(reach), requestsDir: mxcRequestsDir() }
    const start = mxcLaunch({ ...held, launcher, program, args, cwd, env, isPrivate, isVerbatim })
    return { kind: 'sandboxed', ...start, reach, env: inheritedEnv(), descriptors: [] }
  }
  const bubblewrap = bubblewrapState()
  if (bubblewrap === 'works') {
    const readOnly = input === undefined ? undefined : readOnlyFile(input, reach)
    const made = before?.kind === 'sandboxed' ? before.made : undefined
    const {
      args: held,
      descriptors,
      ...rest
    } = bubblewrapStart(reach, bubblewrapFeatures(), {
      ...inside,
      ...(inside.cwd !== undefined && { cwd: pathInside(reach, inside.cwd) }),
      isAwaited,
      listening: made && stillListening(made.listening),
    })
    return {
      kind: 'sandboxed',
      file: BUBBLEWRAP,
      args: [...held, '--', ...startingInside({ input: readOnly, joinsErrors }), pathInside(reach, program), ...args],
      reach,
      env: {},
      descriptors,
      made: rest,
      ...(readOnly !== undefined && { opensInput: true }),
      ...(joinsErrors && { joinsErrors }),
    }
  }
  const hasFailed = [seatbelt, mxc, bubblewrap].includes('failed')
  const mayRunUnheld = getWorkspaceConfig().programsWithoutSandbox() || (process.platform === 'win32' && !hasFailed)
  if (!mayRunUnheld) throw new NativeSandboxUnavailableError(program)
  return { kind: 'unwrapped', file: program, args: [...args], unheld: reach }
}

/** The chat's own temporary folder has another name inside. */
const pathInside = ({ temp }: NativeReach, hostPath: string) => (temp ? pathInSandbox(hostPath, temp) : hostPath)

export type SandboxOff = 'did-not-start' | 'no-seatbelt' | 'user-namespaces-closed' | 'no-bubblewrap' | 'windows'

/** Why no sandbox holds programs here, or nothing where one does. */
export function nativeSandboxOff(): SandboxOff | undefined {
  if (!hasWorkspaceConfig()) return undefined
  const states = [seatbeltState(), bubblewrapState(), mxcState()]
  if (states.includes('works')) return undefined
  if (states.includes('failed')) return 'did-not-start'
  if (process.platform === 'darwin') return 'no-seatbelt'
  if (process.platform !== 'linux') return 'windows'
  return isBubblewrapInstalled() ? 'user-namespaces-closed' : 'no-bubblewrap'
}

/**
 * The reach of a program that the app starts for itself: it reads what it needs but the person's credentials, and
 * changes only the given folders. Nothing where programs run without a sandbox.
 */
export function appNativeReach(folders: string[]): NativeReach | undefined {
  if (!getWorkspaceConfig().nativeSandbox) return undefined
  const passwords = placePaths().filter(({ id }) => id === 'passwords')
  const closed = passwords.flatMap(({ closedUnlessAllowed = [], paths }) => [...paths, ...closedUnlessAllowed])
  return {
    readOnly: [],
    readWrite: folders,
    rules: {
      home: homedir(),
      rules: closed.map((folder) => ({ level: 'never', path: folder, place: 'passwords', source: 'place' })),
      dangerouslyAllowEveryFolder: false,
    },
  }
}

// A file that was opened outside the sandbox keeps what it may there: a program that gets it as its input opens it
// again by the name /dev/stdin, this time to write, past the mount by which its sandbox only reads it.

/**
 * What starts a program inside whose input is a file that is opened there, by what the sandbox lets it do, or whose errors go where its output
 * goes; nothing for all others.
 */
function startingInside({ input, joinsErrors = false }: { input?: string | undefined; joinsErrors?: boolean | undefined }): string[] {
  if (input === undefined && !joinsErrors) return []
  return ['/bin/sh', '-c', `exec "$@"${input === undefined ? '' : ' <"$0"'}${joinsErrors ? ' 2>&1' : ''}`, input ?? 'sh']
}

/** The path of an open file that a program of this reach may read and not change; nothing for pipes and its own files. */
function readOnlyFile(descriptor: number, { rules, temp }: NativeReach): string | undefined {
  const stats = fstatSync(descriptor)
  // Without a name it is a copy that was made for this program.
  if (!stats.isFile() || stats.nlink === 0) return undefined
  const file = readlinkSync(`/proc/self/fd/${descriptor}`)
  return (temp && isAtOrIn(temp.folder, file)) || accessBy(rules, file) === 'write' ? undefined : file
}
