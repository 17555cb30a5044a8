import path from 'node:path'
import { withAllLetters } from '@tesselwick/shared/processes/all-letters.ts'
import { execShim } from '../../shell/launch/run-native.ts'
import type { FinishedProgram } from '../../shell/launch/shim-notes.ts'
import { currentShellOutputSink } from '../../shell/output/current-sink.ts'
import type { OfficeInstall } from './office-install.ts'
import { freshProfile } from './profile.ts'
import { createRunPlaces, type RunPlaces } from './run-places.ts'

type OfficeRunOptions = {
  /** Host paths: the folder to run in, and the one in which to create the run's profile. */
  cwd: string
  tempRoot: string
  /** Shows the values that a workbook holds, without computing them. */
  keepsValues?: boolean | undefined
  /** The complete environment of the program. */
  env: Record<string, string | undefined>
  signal?: AbortSignal | undefined
}

const PROFILE_ARGUMENT = '-env:UserInstallation='
const HEADLESS = ['--headless', '--norestore', '--nologo', '--nolockcheck']

/** Shared by all chats. */
const officePlaces = createRunPlaces()

/** Runs LibreOffice without a window for the current call, with the access of its chat. */
export async function runSoffice(
  office: OfficeInstall,
  args: readonly string[],
  { cwd, env, keepsValues, signal, tempRoot }: OfficeRunOptions,
  places: RunPlaces = officePlaces,
): Promise<FinishedProgram> {
  const place = await places.take(signal, tellWaiting)
  if (!place) return stoppedBefore(office.soffice)
  try {
    const profile = namesProfile(args) ? undefined : await freshProfile(office.profileTemplate, tempRoot, { keepsValues })
    try {
      const own = profile ? [`${PROFILE_ARGUMENT}${profile.url}`] : []
      const cancelSignal = AbortSignal.any([place.ended, ...(signal ? [signal] : [])])
      const options = { cancelSignal, cwd, env: { ...env, ...withAllLetters(env) }, stdin: 'ignore' as const }
      const finished = await execShim(office.soffice, [...own, ...HEADLESS, ...args], options)
      return place.ended.aborted && !signal?.aborted ? endedFor(finished, args, place.ended) : withHonestExit(finished)
    } finally {
      await profile?.remove()
    }
  } finally {
    place.giveBack()
  }
}

/** Doesn't name the other documents, which may belong to other chats. */
function tellWaiting(others: number): void {
  const line = `Waiting for LibreOffice, which is busy with ${others} other documents…\n`
  // Not awaited: it doesn't matter if the line can't be shown.
  void Promise.resolve(currentShellOutputSink()?.(line)).catch(() => {})
}

function endedFor(finished: FinishedProgram, args: readonly string[], { reason }: AbortSignal): FinishedProgram {
  const document = path.basename(args.findLast((arg) => !arg.startsWith('-')) ?? 'this')
  const note = `LibreOffice did not finish with ${document} and was ended after ${reason}. It may be unable to open it.\n`
  return { ...finished, exitCode: finished.exitCode || 1, stderr: note, complaints: note }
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
