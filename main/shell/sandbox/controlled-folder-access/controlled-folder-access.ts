import os from 'node:os'
import path from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import { runProgram } from '../../../base/run-program.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../../../base/workspace-config.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { registryNumber, windowsTool } from '../windows-tools.ts'
import { guardedFolder, parseBlockEvents, type Block } from './block-events.ts'

// Windows' ransomware protection lets only trusted programs change the person's folders. A blocked write fails as if the file were missing.
// Only Defender's log says what happened.

/** The first key with a value decides. An administrator's policy comes before the person's setting. */
const MODE_KEYS = ['SOFTWARE\\Policies\\Microsoft', 'SOFTWARE\\Microsoft'].map(
  (vendor) => `HKLM\\${vendor}\\Windows Defender\\Windows Defender Exploit Guard\\Controlled Folder Access`,
)
const MODE_VALUE = 'EnableControlledFolderAccess'
const BLOCKS = 1
/** Every failed write needs this setting, and the person rarely changes it. */
const MODE_KEPT_MS = 30_000

const LOG = 'Microsoft-Windows-Windows Defender/Operational'
const BLOCK_EVENT = 1123
const MAX_EVENTS = 50
const QUERY = { timeoutMs: 5000, maxOutputBytes: 4 * 1024 * 1024 }
/** A block may appear in the log some time after the write failed. */
const BLOCK_EVENT_WAIT_MS = 2000

type WindowsHere = {
  platform: NodeJS.Platform
  run: RunProgram
  environment: Record<string, string | undefined>
  home: string
  /** The app's own folders and programs. */
  own: () => string[]
}

export type WantedBlocks = {
  since: number
  /** Only blocks that concern this path count. */
  path?: string
  /** Programs that a command has run. They count like the app's own. */
  programs?: readonly string[]
  waitMs?: number
}

export type ControlledFolderAccess = ReturnType<typeof createControlledFolderAccess>

export function createControlledFolderAccess({ environment, home, own, platform, run }: WindowsHere) {
  let mode: { at: number; blocks: Promise<boolean> } | undefined
  /** Programs that the log named for one of the app's failed writes. No others can ever be allowed. */
  const confirmed = new Set<string>()
  const isOwn = (program: string) => own().some((place) => isAtOrIn(place, program, 'win32'))

  /** Whether the protection is on and blocks writes, rather than only logging them. */
  async function readMode(): Promise<boolean> {
    if (platform !== 'win32') return false
    if (!mode || Date.now() - mode.at > MODE_KEPT_MS) mode = { at: Date.now(), blocks: askMode() }
    return mode.blocks
  }

  async function askMode() {
    for (const key of MODE_KEYS) {
      const { code, stdout } = await run(windowsTool('reg.exe', environment), ['query', key, '/v', MODE_VALUE], QUERY)
      const value = code === 0 ? registryNumber(stdout, MODE_VALUE) : undefined
      if (value !== undefined) return value === BLOCKS
    }
    return false
  }

  /** The blocks in the log since a point in time, oldest first. */
  async function blocksSince(since: number): Promise<Block[]> {
    if (platform !== 'win32') return []
    const query = `*[System[(EventID=${BLOCK_EVENT}) and TimeCreated[@SystemTime>='${new Date(since).toISOString()}']]]`
    const args = ['qe', LOG, `/q:${query}`, '/f:xml', '/rd:true', `/c:${MAX_EVENTS}`]
    const { code, stdout } = await run(windowsTool('wevtutil.exe', environment), args, QUERY)
    return code === 0 ? parseBlockEvents(stdout, { environment, home }) : []
  }

  /** The blocks of the app's programs. Waits until they appear in the log, so call it only if the protection is known to be on. */
  async function awaitOurBlocks({ path: target, programs = [], since, waitMs = BLOCK_EVENT_WAIT_MS }: WantedBlocks): Promise<Block[]> {
    const ran = new Set(programs.map(spelled))
    const isOurs = ({ path: blocked, program }: Block) =>
      (isOwn(program) || ran.has(spelled(program))) && (target === undefined || touch(blocked, target))
    const began = Date.now()
    for (;;) {
      const blocks = (await blocksSince(since)).filter(isOurs)
      for (const { program } of blocks) confirmed.add(spelled(program))
      const waited = Date.now() - began
      if (blocks.length > 0 || waited >= waitMs) return blocks
      await pause(Math.min(100 + waited / 2, waitMs - waited))
    }
  }

  /** What kept the app itself from writing to a folder or file, if it was the protection. */
  async function confirmedBlock(target: string, since: number): Promise<{ folder: string; programs: string[] } | undefined> {
    if (!(await readMode())) return undefined
    const blocks = await awaitOurBlocks({ path: target, since })
    const [first] = blocks
    return first && { folder: guardedFolder(first.path, { home }), programs: programsOf(blocks) }
  }

  /**
   * What the agent reads in addition to the error of its write. `ask` shows the person a card for a protected folder, in chats that can
   * wait for an answer.
   */
  async function reportBlocks(
    blocks: readonly Block[],
    { ask, spell }: { ask?: (folder: string, programs: string[]) => Promise<unknown>; spell: (hostPath: string) => string },
  ): Promise<string> {
    const notes: string[] = []
    for (const [folder, inside] of Map.groupBy(blocks, (block) => guardedFolder(block.path, { home }))) {
      const programs = programsOf(inside)
      await ask?.(folder, programs)
      const names = programs.map((program) => path.win32.basename(program)).join(', ')
      const next = ask
        ? "The person now sees a card to let it through, and their answer wakes you; stop here and say what you're waiting for."
        : 'Only the person can let Tesselwick through, under Windows Security › Ransomware protection › Allow an app through Controlled folder access.'
      notes.push(
        `Windows ransomware protection (Controlled folder access) kept ${names} from changing "${spell(folder)}": that is what the error above is, not a missing file. ${next}`,
      )
    }
    return notes.join('\n')
  }

  /** Allows programs that were blocked in one of the app's writes, after the person has agreed in Windows' own dialog. */
  async function allowThroughProtection(programs: readonly string[]): Promise<AllowOutcome> {
    // The request comes from a window or an old card, and could name any program.
    const mayPass = programs.length > 0 && programs.every((program) => confirmed.has(spelled(program)) || isOwn(program))
    return platform === 'win32' && mayPass ? addToAllowed(programs, { environment, run }) : 'failed'
  }

  return { readMode, blocksSince, awaitOurBlocks, confirmedBlock, reportBlocks, allowThroughProtection }
}

const spelled = (program: string) => path.win32.normalize(program).toLowerCase()
const touch = (one: string, other: string) => isAtOrIn(one, other, 'win32') || isAtOrIn(other, one, 'win32')

function programsOf(blocks: readonly Block[]): string[] {
  const programs = blocks.map(({ program }) => program)
  return programs.filter((program, index) => programs.findIndex((one) => spelled(one) === spelled(program)) === index)
}

/** The protection on this computer. On other systems than Windows, it never blocks anything. */
export const controlledFolderAccess: ControlledFolderAccess = createControlledFolderAccess({
  platform: process.platform,
  run: runProgram,
  environment: process.env,
  home: os.homedir(),
  own() {
    if (!hasWorkspaceConfig()) return [process.execPath]
    // None of these folders contains anything written by an agent.
    const { bin, office, python, pythonBase, uv } = runtimeLayout(getWorkspaceConfig().runtimeDir)
    return [process.execPath, bin, office, python, pythonBase, uv]
  },
})

/** How long Windows' dialog for administrators stays open. */
const ANSWERED_WITHIN_MS = 5 * 60_000
/** Windows' error code if the person declines. */
const CANCELED = 1223

type AllowOutcome = 'allowed' | 'canceled' | 'failed'

/** Adds programs to those that the protection trusts. Windows asks the person first; there is no other way to change this list. */
async function addToAllowed(
  programs: readonly string[],
  { environment, run }: { environment: Record<string, string | undefined>; run: RunProgram },
): Promise<AllowOutcome> {
  const powershell = windowsTool('WindowsPowerShell\\v1.0\\powershell.exe', environment)
  const command = `Add-MpPreference -ControlledFolderAccessAllowedApplications ${programs.map(quoted).join(',')}`
  const encoded = Buffer.from(command, 'utf16le').toString('base64')
  const elevated = `-ArgumentList '-NoProfile','-NonInteractive','-EncodedCommand','${encoded}'`
  const script =
    `try { $p = Start-Process ${quoted(powershell)} -Verb RunAs -WindowStyle Hidden -Wait -PassThru ${elevated} } ` +
    `catch { exit ${CANCELED} }; exit $p.ExitCode`
  const { code } = await run(powershell, ['-NoProfile', '-NonInteractive', '-Command', script], { timeoutMs: ANSWERED_WITHIN_MS })
  return code === 0 ? 'allowed' : code === CANCELED ? 'canceled' : 'failed'
}

/** Each of these characters ends a string in PowerShell. Doubled, it stands for itself. */
const quoted = (text: string) => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
