import { withAllLetters } from '@tesselwick/shared/processes/all-letters.ts'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import { execShim } from '../../shell/launch/run-native.ts'
import type { FinishedProgram } from '../../shell/launch/shim-notes.ts'
import type { OfficeInstall } from './office-install.ts'
import { freshProfile } from './profile.ts'

type OfficeRunOptions = {
  /** Host paths: the folder to run in, and the one in which to create the run's profile. */
  cwd: string
  tempRoot: string
  /** The complete environment of the program. */
  env: Record<string, string | undefined>
  signal?: AbortSignal | undefined
}

const PROFILE_ARGUMENT = '-env:UserInstallation='
const HEADLESS = ['--headless', '--norestore', '--nologo', '--nolockcheck']

/** Runs LibreOffice without a window for the current call, with the access of its chat. */
export async function runSoffice(
  office: OfficeInstall,
  args: readonly string[],
  { cwd, env, signal, tempRoot }: OfficeRunOptions,
): Promise<FinishedProgram> {
  const giveBack = await slot(signal)
  if (!giveBack) return stoppedBefore(office.soffice)
  try {
    const profile = namesProfile(args) ? undefined : await freshProfile(office.profileTemplate, tempRoot)
    try {
      const own = profile ? [`${PROFILE_ARGUMENT}${profile.url}`] : []
      const options = { cancelSignal: signal, cwd, env: { ...env, ...withAllLetters(env) }, stdin: 'ignore' as const }
      return withHonestExit(await execShim(office.soffice, [...own, ...HEADLESS, ...args], options))
    } finally {
      await profile?.remove()
    }
  } finally {
    giveBack()
  }
}

const namesProfile = (args: readonly string[]): boolean => args.some((arg) => arg.startsWith(PROFILE_ARGUMENT))

/** LibreOffice exits with 0 even if it couldn't read or write a document, and only prints a message. */
function withHonestExit(finished: FinishedProgram): FinishedProgram {
  const hasFailed = finished.exitCode === 0 && /^Error: /m.test(finished.complaints ?? finished.stderr)
  return hasFailed ? { ...finished, exitCode: 1 } : finished
}

const stoppedBefore = (file: string): FinishedProgram => ({
  file,
  stdout: Buffer.alloc(0),
  stderr: '',
  isMaxBuffer: false,
  shortMessage: 'Command failed\nIt was stopped before it started.',
})

/** Messages that LibreOffice and its libraries always print when started without a screen. */
const START_NOISE = [
  // Some of the other messages start with an empty line.
  /^\s*$/,
  /^Warning: failed to launch javaldx/,
  /^javaldx(?: failed!|: Could not find a Java Runtime Environment!)/,
  /^Please ensure that a JVM and the package libreoffice-java-common/,
  /^If it is already installed then try removing .*javasettings/,
  /^Fontconfig (?:warning|error): /,
  /^\(\S+:\d+\): (?:dconf|GLib(?:-GIO)?|Gtk)-(?:WARNING|CRITICAL) \*\*: /,
  /^Task policy set failed: /,
]

export function withoutStartNoise(text: string): string {
  const lines = text.match(/[^\n]*\n|[^\n]+$/g) ?? []
  return lines.filter((line) => !START_NOISE.some((noise) => noise.test(line))).join('')
}

/** Each run needs a few hundred megabytes of memory. */
export const MAX_RUNS = 3
let running = 0
const waiting: (() => void)[] = []

/** Waits until another LibreOffice may run. Returns a function that frees the place again, or undefined if aborted. */
async function slot(signal?: AbortSignal): Promise<(() => void) | undefined> {
  while (running >= MAX_RUNS && !signal?.aborted) {
    const { promise, resolve } = Promise.withResolvers<void>()
    waiting.push(resolve)
    await untilAborted(promise, signal, () => {})
    const place = waiting.indexOf(resolve)
    if (place >= 0) waiting.splice(place, 1)
  }
  if (signal?.aborted) {
    // This call may have been woken for a free place. Pass it on to the next one.
    if (running < MAX_RUNS) waiting.shift()?.()
    return undefined
  }
  running += 1
  return () => {
    running -= 1
    waiting.shift()?.()
  }
}
