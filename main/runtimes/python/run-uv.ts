import { messageOf } from '@tesselwick/shared/message-of.ts'
import { workDir } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { captureCall, currentCall, withinCall, type NativeReach } from '../../base/turns/call-context.ts'
import { watchingProgramsOf } from '../../shell/commands/git/made-repositories.ts'
import { launchNative } from '../../shell/launch/launch-native.ts'
import { readToEnd } from '../../shell/launch/run-native.ts'
import { filterShellOutput, maskCredentials } from '../../shell/output/filter-shell-output.ts'
import { chatNativeReach } from '../../shell/paths/session-layout.ts'
import { NativeSandboxUnavailableError } from '../../shell/sandbox/wrap.ts'
import type { FailureRecord } from '../build-once.ts'
import type { ToolFolders } from '../../shell/environment/tool-folders.ts'
import {
  MANAGED_PYTHON_VERSION,
  uvBuildSubprocessEnv,
  uvProgram,
  uvSubprocessEnv,
  type Variables,
} from '../../shell/environment/python-tools-env.ts'

export type UvResult = {
  /** Both outputs in the order in which they came, in a form for the agent. */
  combined: string
  exitCode: number
  /** The output exactly as uv wrote it. */
  stdout: string
}

const NO_OUTPUT = 'uv failed without diagnostic output.'
export const NO_UV =
  'This computer has no uv, which Tesselwick installs Python and its packages with. Tell the person if the work needs it.\n'

/** Runs shared work outside of the call that happened to start it. That call may be stopped, and the work's output doesn't belong to it. */
export const apartFromCalls = captureCall()

type ProgramRun = {
  args: readonly string[]
  cwd: string
  env: Variables
  /** `null` runs it outside the sandbox. */
  reach: NativeReach | null | undefined
  input?: string | undefined
  signal?: AbortSignal | undefined
}

/** Runs a program for Python until it ends. Never rejects. */
export async function runToEnd(program: string, { args, cwd, env, input, reach, signal }: ProgramRun): Promise<UvResult> {
  let combined = ''
  const { changes } = currentCall()
  try {
    const { end, stdout } = await apartFromCalls(() =>
      withinCall({ changes, outputSink: (text) => void (combined += text) }, async () => {
        const stdin = input === undefined ? undefined : Buffer.from(input)
        return readToEnd(
          await launchNative({ program, args, cwd, env, reach: reach ?? null, signal, stdin, stdout: 'read', stderr: 'read' }),
        )
      }),
    )
    const told = combined || end.shortMessage || (end.exitCode === 0 ? '' : NO_OUTPUT)
    return { combined: readable(told), exitCode: end.exitCode ?? 1, stdout: stdout.bytes.toString('utf8') }
  } catch (error) {
    const exitCode = error instanceof NativeSandboxUnavailableError ? 126 : 1
    return { combined: messageOf(error), exitCode, stdout: '' }
  }
}

const readable = (text: string) => withPythonVersionNote(maskCredentials(filterShellOutput(text)))

/** Explains the fixed Python version. uv's own message would lead the agent to look for a way to install another one. */
export function withPythonVersionNote(text: string): string {
  if (!/No interpreter found for.*in managed installations/.test(text)) return text
  return `${text.trimEnd()}\nOnly Python ${MANAGED_PYTHON_VERSION} is available, and no other version can be installed. Use \`--python ${MANAGED_PYTHON_VERSION}\`, or a project whose requires-python allows ${MANAGED_PYTHON_VERSION}.\n`
}

/** Runs the app's uv for the app itself, outside every sandbox. Only for work that runs no code of packages. */
export async function runOwnUv(run: Omit<ProgramRun, 'reach'>): Promise<UvResult> {
  const uv = uvProgram()
  return uv ? runToEnd(uv, { ...run, reach: null }) : { combined: NO_UV, exitCode: 127, stdout: '' }
}

export type UvCommandRun = {
  args: readonly string[]
  chatId: ChatId
  cwd?: string | undefined
  /** Added to the environment of every run. */
  env?: Variables
  /** Used instead of the chat's own folders for builds that every chat will use. */
  buildFolders?: ToolFolders | undefined
  /** A lockfile fixes the versions, however new they are. */
  lockfilePinned?: boolean
  input?: string | undefined
  signal?: AbortSignal | undefined
  /** Folders that the run may change besides the chat's own. */
  writable?: readonly string[]
}

/** Runs the app's uv for a chat, with the access of the chat's programs. */
export async function runUvCommand(run: UvCommandRun): Promise<UvResult> {
  const { args, buildFolders, chatId, cwd = workDir(chatId), input, lockfilePinned = false, signal, writable = [] } = run
  const uv = uvProgram()
  if (!uv) return { combined: NO_UV, exitCode: 127, stdout: '' }
  const { UV_EXCLUDE_NEWER, ...own } = buildFolders ? uvBuildSubprocessEnv(buildFolders) : uvSubprocessEnv(chatId, cwd)
  const env = { ...own, ...(!lockfilePinned && { UV_EXCLUDE_NEWER }), ...run.env }
  const { nativeReach = await chatNativeReach({ chatId }) } = currentCall()
  const reach = nativeReach && {
    ...nativeReach,
    readOnly: [...nativeReach.readOnly, uv],
    readWrite: [...nativeReach.readWrite, ...writable, ...(buildFolders ? [buildFolders.caches] : [])],
  }
  return watchingProgramsOf(chatId, () => runToEnd(uv, { args, cwd, env, reach, input, signal }))
}

export const failureOf = ({ combined, exitCode }: UvResult): FailureRecord => ({ exitCode: exitCode || 1, output: combined || NO_OUTPUT })
