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
import { bubblewrap, bubblewrapFeatures, bubblewrapState, isBubblewrapInstalled } from './bubblewrap/state.ts'
import { CHANNEL_TOKEN_VARIABLE } from '../launch/script-channel.ts'
import { inheritedEnv } from '../launch/inherited-env.ts'
import { pathInSandbox } from '../paths/sandbox-paths.ts'
import { mxcLaunch } from './mxc/launch.ts'
import { mxcPolicyFor } from './mxc/policy.ts'
import { mxcRequestsDir, mxcState } from './mxc/state.ts'
import { seatbeltState, underProfile } from './seatbelt/launch.ts'
import { seatbeltProfile } from './seatbelt/profile.ts'
import { accessByRules } from './held-places.ts'

/** The command to start so that a program is restricted to its reach. */
export type WrappedCommand =
  | {
      kind: 'sandboxed'
      file: string
      args: string[]
      reach: NativeReach
      /** The launcher's own environment. It runs without restrictions, so it must not get any of the program's variables. */
      env: Record<string, string>
      /** Open descriptors for the sandbox, starting at `FIRST_SANDBOX_DESCRIPTOR`. Whoever starts the program closes them. */
      descriptors: number[]
      /** Present for a sandbox that is set up again for each program from the current state of the disk. */
      made?: Pick<SandboxStart, 'clearUp' | 'holdsBack' | 'listening' | 'narrowed'>
      /** Set if the sandbox opens the program's input by name. The descriptor must not be passed on then. */
      opensInput?: true
      /** Set if the program's errors go to the same place as its output, whatever it is started with. */
      joinsErrors?: true
      /** Contains the program's environment until the sandbox has read it. Whoever starts the program deletes it. */
      requestFile?: string
    }
  /** `unheld` is the reach that no sandbox could enforce. */
  | { kind: 'unwrapped'; file: string; args: string[]; unheld?: NativeReach }

/** A program wasn't started because there is no working sandbox. */
export class NativeSandboxUnavailableError extends Error {
  override readonly name = 'NativeSandboxUnavailableError'
  constructor(program: string) {
    super(
      `${path.basename(program)} did not run: no sandbox holds programs to the permission settings on this computer, and Tesselwick runs none without one unless the person allows it. Settings › Permissions says why and has the switch; tell them, and don't look for another way to run it. The shell's own commands and your file tools still work.`,
    )
  }
}

type WrapServices = Pick<SandboxServices, 'cwd' | 'env' | 'isAwaited'> & {
  /** The previous attempt for the same program, whose sandbox couldn't be set up. */
  before?: WrappedCommand | undefined
  /** An open descriptor for the program to read. */
  input?: number | undefined
  /** The program's errors go to the same place as its output, but the sandbox's own don't. */
  joinsErrors?: boolean | undefined
  /** On Windows: the arguments are already quoted for the program. */
  isVerbatim?: boolean | undefined
}

/**
 * Wraps a program in the sandbox that works on this computer. Without a reach, uses that of the current call. `null` runs the program
 * outside. Throws `NativeSandboxUnavailableError`.
 */
export function wrapNativeCommand(
  program: string,
  args: readonly string[],
  reach: NativeReach | null | undefined = currentCall().nativeReach,
  services: WrapServices = {},
): WrappedCommand {
  // The app's own program may be in a folder that is closed to the agent.
  const held = reach && program === process.execPath ? { ...reach, readOnly: [...reach.readOnly, program] } : reach
  const wrapped: WrappedCommand = held ? wrap(program, args, held, services) : { kind: 'unwrapped', file: program, args: [...args] }
  if (!services.before) recordProgramStart(program, reach === null ? 'skipped' : sandboxOf(wrapped))
  return wrapped
}

function sandboxOf({ kind }: WrappedCommand): NonNullable<CommandRun['sandbox']> {
  if (kind === 'unwrapped') return 'none'
  return process.platform === 'darwin' ? 'seatbelt' : process.platform === 'win32' ? 'mxc' : 'bwrap'
}

/** Also wraps programs that don't exist, since one could appear before it is started. */
function wrap(
  program: string,
  args: readonly string[],
  reach: NativeReach,
  { before, input, isAwaited, isVerbatim, joinsErrors, ...inside }: WrapServices,
): WrappedCommand {
  const seatbelt = seatbeltState()
  if (seatbelt === 'works') {
    // macOS loads these libraries into every program, and so into the launcher first.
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
  const bubblewrapped = bubblewrapState()
  if (bubblewrapped === 'works') {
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
      file: bubblewrap(),
      args: [...held, '--', ...startingInside({ input: readOnly, joinsErrors }), pathInside(reach, program), ...args],
      reach,
      env: {},
      descriptors,
      made: rest,
      ...(readOnly !== undefined && { opensInput: true }),
      ...(joinsErrors && { joinsErrors }),
    }
  }
  const hasFailed = [seatbelt, mxc, bubblewrapped].includes('failed')
  const mayRunUnheld = getWorkspaceConfig().programsWithoutSandbox() || (process.platform === 'win32' && !hasFailed)
  if (!mayRunUnheld) throw new NativeSandboxUnavailableError(program)
  return { kind: 'unwrapped', file: program, args: [...args], unheld: reach }
}

/** Inside, the chat's own temporary folder has another name. */
const pathInside = ({ temp }: NativeReach, hostPath: string) => (temp ? pathInSandbox(hostPath, temp) : hostPath)

export type SandboxOff = 'did-not-start' | 'no-seatbelt' | 'user-namespaces-closed' | 'no-bubblewrap' | 'windows'

/** Why no sandbox restricts programs on this computer; undefined if one does. */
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
 * The reach of a program that the app starts for itself. It can read everything except the person's credentials, and can change only the
 * given folders. Undefined if programs run without a sandbox.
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

// A file opened outside the sandbox keeps its access inside. A program that gets it as input could open it again through /dev/stdin for
// writing, and so get around the read-only mount in its sandbox. That is why such files are opened inside.

/**
 * The command that starts a program inside the sandbox if its input has to be opened there, with the sandbox's access, or if its errors go
 * to the same place as its output. Undefined for all others.
 */
function startingInside({ input, joinsErrors = false }: { input?: string | undefined; joinsErrors?: boolean | undefined }): string[] {
  if (input === undefined && !joinsErrors) return []
  return ['/bin/sh', '-c', `exec "$@"${input === undefined ? '' : ' <"$0"'}${joinsErrors ? ' 2>&1' : ''}`, input ?? 'sh']
}

/** The path of an open file that a program of this reach may read but not change; undefined for pipes and the program's own files. */
function readOnlyFile(descriptor: number, { rules, temp }: NativeReach): string | undefined {
  const stats = fstatSync(descriptor)
  // A file without a name is a copy made for this program.
  if (!stats.isFile() || stats.nlink === 0) return undefined
  const file = readlinkSync(`/proc/self/fd/${descriptor}`)
  return (temp && isAtOrIn(temp.folder, file)) || accessByRules(rules, file) === 'write' ? undefined : file
}
