import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import path from 'node:path'
import { mkdirSync, readFileSync } from '../../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { canonicalizeThroughMissing } from '../../../permissions/places/host-paths.ts'
import { reachOf } from '../../../permissions/rules/reach.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import type { Layout, ShellCommandContext } from '../../contracts.ts'
import { currentRoute } from '../program-route.ts'
import { classifyUnsandboxed } from './call-rules/core-utility-calls.ts'
import type { Fixup } from './call-rules/core-utility-rules.ts'
import { SYSTEM_ROOT } from './call-rules/system-owned.ts'
import { openOperandForStdin, type ResolveShellPath } from './operand-file.ts'

type ReviewedProgram = 'coreutils' | 'grep'
/** SHA-256 hashes in lowercase hexadecimal digits. */
type ReviewedTarget = { archive?: string; files: Partial<Record<ReviewedProgram, string>> }

/**
 * The reviewed build of the core utilities. The rules for their calls were checked against it, so with a new build both must be updated. A
 * program without a hash here never leaves the sandbox. Take hashes from the release, never from an installed program.
 */
export const REVIEWED: {
  release: string
  upstream: Readonly<Record<'coreutils' | 'diffutils' | 'findutils' | 'grep', string>>
  targets: Readonly<Partial<Record<string, ReviewedTarget>>>
} = {
  release: '2026.10.15',
  upstream: { coreutils: '0.12.0', diffutils: '0.5.0', findutils: '0.10.0', grep: '0.2.0' },
  targets: {
    'darwin-arm64': { files: {} },
    'darwin-x64': { files: {} },
    'linux-arm64': { files: {} },
    'linux-x64': { files: {} },
    'win32-arm64': { files: {} },
    'win32-x64': { files: {} },
  },
}

function reviewedDigest(binary: string): string | undefined {
  const program = path.basename(binary).replace(/\.exe$/i, '')
  const files = REVIEWED.targets[`${process.platform}-${process.arch}`]?.files
  return program === 'coreutils' || program === 'grep' ? files?.[program] : undefined
}

/** The result for each binary, valid as long as the file is unchanged. */
const verdicts = new Map<string, { identity: string; digest: string }>()

/** Whether a binary is exactly the reviewed one. */
export function uutilsBinaryReviewed(binary: string, expected: string | undefined = reviewedDigest(binary)): boolean {
  if (!expected) return false
  const identity = identityOf(binary)
  if (identity === undefined) return false
  const known = verdicts.get(binary)
  if (known?.identity === identity) return known.digest === expected
  verdicts.delete(binary)
  const digest = digestOf(binary)
  // If the file changed while it was read, the hash may fit neither version.
  if (digest === undefined || identityOf(binary) !== identity) return false
  verdicts.set(binary, { identity, digest })
  return digest === expected
}

/**
 * Changes whenever a file is replaced or written. Includes the time of the last status change, the only one that a file's owner can't set
 * back.
 */
function identityOf(file: string): string | undefined {
  try {
    const { ctimeNs, dev, ino, mtimeNs, size } = statSync(file, { bigint: true })
    return [dev, ino, size, mtimeNs, ctimeNs].join(':')
  } catch {
    // A program that can't be checked doesn't run outside the sandbox.
    return undefined
  }
}

function digestOf(file: string): string | undefined {
  try {
    return createHash('sha256').update(readFileSync(file)).digest('hex')
  } catch {
    // A program that can't be checked doesn't run outside the sandbox.
    return undefined
  }
}

/** A command for which one of the app's core utilities is used. */
export type CoreUtilityRoute = {
  name: string
  binary: 'coreutils' | 'diffutils' | 'find' | 'grep' | 'xargs'
  /** Set if it has its own way to leave the sandbox. */
  outsideSandbox?: true
  /** Set if it opens none of the paths in its arguments. */
  opensNothing?: true
  /** The paths that it writes to, according to its arguments. */
  writes?: (args: readonly string[]) => string[]
}

export type UnsandboxedRun = {
  args: string[]
  /** An open file for the program to read as its input. Whoever starts the program closes it. */
  fd?: number
  fixup?: Fixup
  /** The file's path as the agent wrote it. */
  operand?: string
}

export type UnsandboxedCall = {
  route: CoreUtilityRoute
  args: readonly string[]
  /** The program's host path. */
  program: string
  context: Pick<ShellCommandContext, 'offerPipeHandoff' | 'stdinHandoff'>
  layout: Layout
  resolvePath: ResolveShellPath
  isReviewed?: (program: string) => boolean
}

/** How to run a core utility outside the sandbox; undefined if the call has to stay inside. */
export async function unsandboxedRun({
  args,
  context,
  isReviewed = (program) => uutilsBinaryReviewed(program),
  layout,
  program,
  resolvePath,
  route,
}: UnsandboxedCall): Promise<UnsandboxedRun | undefined> {
  if (route.outsideSandbox) return { args: [...args] }
  if (route.binary !== 'coreutils' && route.binary !== 'grep') return undefined
  if (getWorkspaceConfig().uutilsOutsideSandbox !== true) return undefined
  const call = classifyUnsandboxed(route.name, args)
  if (call.tier === 'sandbox' || mayChange(layout, program) || !isReviewed(program)) return undefined
  if (call.tier === 'A') return { args: [...args] }
  if (context.stdinHandoff !== undefined) return undefined
  // No name can be added to output that goes directly to a program or a file.
  const isHandedOn = context.offerPipeHandoff || currentRoute().files?.output !== undefined
  if (call.fixup === 'wcAppendName' && isHandedOn) return undefined
  const fd = await openOperandForStdin({ layout, operand: call.operand, resolvePath })
  return fd === undefined ? undefined : { args: call.argv, fd, fixup: call.fixup, operand: call.operand }
}

/** Whether the agent can change the program. It could then be another one by the time it starts. */
const mayChange = (layout: Layout, program: string) =>
  [program, canonicalizeThroughMissing(program)].some((file) => file === null || reachOf(layout.rules, file, 'write').level === 'allow')

const LOCALE_VARIABLES = ['LANG', 'LC_ALL', 'LC_COLLATE', 'LC_CTYPE', 'LC_MESSAGES', 'LC_MONETARY', 'LC_NUMERIC', 'LC_TIME']
/** Any other value could be the path of a file that the system's library loads. */
const LOCALE_NAME = /^(?:C|POSIX|[a-z]{2,3}(?:_[A-Z]{2})?)(?:\.[A-Za-z\d-]{1,20})?(?:@[a-z]{1,20})?$/
const TIME_ZONE_NAME = /^[A-Za-z][A-Za-z\d_+-]*(?:\/[A-Za-z][A-Za-z\d_+-]*){0,2}$/

type UnsandboxedEnvOptions = { platform?: NodeJS.Platform; systemRoot?: string | undefined; tempDir?: string }

/** The complete environment for a program outside the sandbox. Contains nothing that changes what it loads, reads or starts. */
export function unsandboxedEnv(
  env: Readonly<Record<string, string | undefined>>,
  { platform = process.platform, systemRoot = SYSTEM_ROOT, tempDir = ownTempFolder() }: UnsandboxedEnvOptions = {},
): Record<string, string> {
  const given = new Map(Object.entries(env).map(([name, value]) => [name.toUpperCase(), value]))
  const kept = (name: string, pattern: RegExp) => {
    const value = given.get(name)
    return value !== undefined && pattern.test(value) ? { [name]: value } : {}
  }
  return {
    ...Object.assign({}, ...LOCALE_VARIABLES.map((name) => kept(name, LOCALE_NAME))),
    ...kept('TZ', TIME_ZONE_NAME),
    TMPDIR: tempDir,
    TMP: tempDir,
    TEMP: tempDir,
    NO_COLOR: '1',
    TERM: 'dumb',
    ...(platform === 'win32' && systemRoot && { SystemRoot: systemRoot }),
  }
}

/** A temporary folder in which the agent's programs can't place links. */
function ownTempFolder(): string {
  const folder = path.join(runtimeLayout(getWorkspaceConfig().runtimeDir).sandbox, 'temp')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}
