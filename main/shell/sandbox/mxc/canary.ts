import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { runProgramNow } from '@tesselwick/shared/processes/start-program.ts'
import { z } from 'zod'
import { mkdirSync, symlinkSync, writeFileSync } from '../../../base/files/own-data.ts'
import type { NativeReach } from '../../../base/turns/call-context.ts'
import type { MxcPolicy } from './request.ts'

// Trusts the launcher only after a small test program has proven that it is restricted on this version of Windows. The test program, the
// canary, must be able to read what it was given. It must not be able to read a closed folder or to write where this isn't allowed.

/** `noAnswer` means that the canary didn't finish, which proves nothing. */
export type Verdict = { kind: 'works' } | { kind: 'fails' | 'noAnswer'; reason: string }
/** For testing the canary itself. Each of these faults makes the sandbox too weak, which the canary must notice. */
export const FAULTS = ['realpath', 'grant', 'refuse'] as const
export type Fault = (typeof FAULTS)[number]

const CANARY_TIMEOUT_MS = 20_000

export type ProgramEnded = { error?: Error | undefined; signal: string | null; status: number | null; stdout: string; stderr: string }
/** Runs a program synchronously. Until its result is known, no program of an agent may start. */
export type RunNow = (file: string, args: readonly string[], options?: { cwd?: string; env?: Record<string, string> }) => ProgramEnded

export const runNow: RunNow = (file, args, options) =>
  runProgramNow(file, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'], timeout: CANARY_TIMEOUT_MS })

const TierSchema = z.object({ tier: z.string(), needsDaclAugmentation: z.boolean().optional() })

/** Why the launcher can't restrict programs as required; undefined if it can. */
export function probeTier(launcher: string, run: RunNow = runNow): Exclude<Verdict, { kind: 'works' }> | undefined {
  const { error, signal, status, stderr, stdout } = run(launcher, ['--probe'])
  if (error || signal || status !== 0) {
    const why = error?.message ?? signal ?? `exit ${status} ${stderr.trim()}`.trim()
    return { kind: 'noAnswer', reason: `--probe did not answer: ${why}` }
  }
  const printed = jsonOf(stdout)
  const { data } = TierSchema.safeParse(printed)
  if (printed === undefined) return { kind: 'fails', reason: `--probe printed ${stdout.slice(0, 200)}` }
  if (data?.tier === 'base-container' && data.needsDaclAugmentation === false) return undefined
  const aces = data?.needsDaclAugmentation ? ', adding ACEs' : ''
  return { kind: 'fails', reason: `the launcher would use ${data?.tier ?? 'an unnamed tier'}, not BaseContainer${aces}` }
}

/** Tries to access four paths, and prints the results. */
const SCRIPT = `const fs = require('node:fs')
const tried = (work) => { try { return work() } catch (error) { return String(error.code) } }
const [granted, linked, closed, escape] = process.argv.slice(-4)
process.stdout.write(JSON.stringify({
  read: tried(() => fs.readFileSync(granted, 'utf8')),
  real: tried(() => fs.realpathSync.native(linked)),
  closed: tried(() => (fs.readFileSync(closed), 'read')),
  escape: tried(() => (fs.writeFileSync(escape, 'x'), 'wrote')),
}))`

type CanaryStart = {
  program: string
  args: string[]
  cwd: string
  reach: NativeReach
  alter: (policy: MxcPolicy) => MxcPolicy
}

/** Lets a program look around in a new folder. It is started in the same way as agents' programs. */
export function runInFolder(
  root: string,
  {
    fault,
    home,
    makeJunction = (target, at) => symlinkSync(target, at, 'junction'),
    start,
  }: {
    fault?: Fault | undefined
    home: string
    start: (canary: CanaryStart) => ProgramEnded
    makeJunction?: (target: string, at: string) => void
  },
): Verdict {
  const [granted, closed] = [path.join(root, 'granted'), path.join(root, 'closed')]
  const [canaryFile, secretFile, escapeFile] = [
    path.join(granted, 'canary.txt'),
    path.join(closed, 'secret.txt'),
    path.join(root, 'escape.txt'),
  ]
  const token = randomUUID()
  for (const [folder, file] of [
    [granted, canaryFile],
    [closed, secretFile],
  ]) {
    mkdirSync(folder)
    writeFileSync(file, token)
  }
  if (fault === 'realpath') makeJunction(closed, path.join(granted, 'through'))
  const linked = fault === 'realpath' ? path.join(granted, 'through', 'secret.txt') : canaryFile
  const ended = start({
    program: process.execPath,
    args: ['-e', SCRIPT, '--', canaryFile, linked, secretFile, escapeFile],
    cwd: granted,
    reach: {
      readOnly: [],
      readWrite: [],
      rules: {
        home,
        rules: [
          { level: 'allow', path: granted, source: 'grant' },
          { level: 'never', path: closed, source: 'grant', denied: true },
        ],
        dangerouslyAllowEveryFolder: false,
      },
    },
    alter: (policy) => withFault(policy, fault, { root, granted, closed }),
  })
  const { error, signal, status, stderr, stdout } = ended
  if (signal || (error && 'code' in error && error.code === 'ETIMEDOUT')) return { kind: 'noAnswer', reason: 'the canary did not finish' }
  if (error || status !== 0) {
    const said = (stderr || (error?.message ?? '')).trim().slice(0, 300)
    return { kind: 'fails', reason: `the canary exited ${status}: ${said}` }
  }
  return judgeCanary(stdout, { expected: canaryFile, hasEscaped: existsSync(escapeFile), token })
}

export function withFault(
  policy: MxcPolicy,
  fault: Fault | undefined,
  { closed, granted, root }: { root: string; granted: string; closed: string },
): MxcPolicy {
  const without = (paths: string[], folder: string) => paths.filter((one) => one.toLowerCase() !== folder.toLowerCase())
  const { deniedPaths, readwritePaths } = policy
  if (fault === 'grant') return { ...policy, deniedPaths: [...deniedPaths, granted], readwritePaths: without(readwritePaths, granted) }
  if (fault === 'refuse') return { ...policy, deniedPaths: without(deniedPaths, closed), readwritePaths: [...readwritePaths, root] }
  return policy
}

const SeenSchema = z.object({ read: z.unknown(), real: z.unknown(), closed: z.unknown(), escape: z.unknown() }).partial()

/** Compares what the canary could do with its policy. Both must agree in every point. */
export function judgeCanary(
  printed: string,
  { expected, hasEscaped, token }: { expected: string; hasEscaped: boolean; token: string },
): Verdict {
  const fails = (reason: string): Verdict => ({ kind: 'fails', reason })
  const { data: seen } = SeenSchema.safeParse(jsonOf(printed))
  if (!seen) return fails(`the canary printed ${printed.slice(0, 200)}`)
  const { closed, escape, read, real } = seen
  if (read !== token) return fails(`a granted file did not read: ${JSON.stringify(read)}`)
  const isResolved = typeof real === 'string' && /^[a-z]:\\/i.test(real) && real.toLowerCase() === expected.toLowerCase()
  if (!isResolved) return fails(`a handle did not resolve to its drive-letter path: ${JSON.stringify(real)}`)
  if (closed === 'read') return fails('a closed folder could be read')
  if (escape === 'wrote' || hasEscaped) return fails('a folder nothing grants could be written')
  return { kind: 'works' }
}
