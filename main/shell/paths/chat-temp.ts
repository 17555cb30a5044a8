import { constants, lstatSync, mkdirSync, statSync, utimesSync } from 'node:fs'
import { lstat, mkdir, open, unlink } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { atPlace, holdWithin, openPlace, placeIn, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { chatTempDir, TEMP_NAMES } from '@tesselwick/workspace/lib/files/open-places.ts'
import { NO_FOLLOW, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing, statsAt } from '../../permissions/places/host-paths.ts'
import type { Layout } from '../contracts.ts'
import { bubblewrapState } from '../sandbox/bubblewrap/state.ts'

// On Linux, in the sandbox, each chat has one temporary folder of its own. All that works for the chat knows it by the names below; of
// the computer's own folders of these names it sees only what the chat was given there.

/** The folder that stands for `/tmp` in a chat, or nothing where that is the computer's own. */
export function ownTempOf(chatId: string): string | undefined {
  const { nativeSandbox, tempFolders } = getWorkspaceConfig()
  if (process.platform !== 'linux' || chatId === WINDOW_ID || tempFolders || !nativeSandbox || !isSandboxed()) return undefined
  const folder = chatTempDir(chatId)
  return canonicalizeThroughMissing(folder) ?? folder
}

/** Where it fails, each look starts a program and waits for it, and paths are asked about all the time. */
const LOOK_AGAIN_MS = 60_000
let failedAt = -Infinity

function isSandboxed(): boolean {
  if (performance.now() - failedAt < LOOK_AGAIN_MS) return false
  const works = bubblewrapState() === 'works'
  if (!works) failedAt = performance.now()
  return works
}

/** What of the computer's temporary folders stays at its path for a chat: what its rules open, and programs that are started by name. */
export function keptInTemp({ rules }: RuleSet, ownTemp: string): string[] {
  const ruled = rules.flatMap((rule) => (['allow', 'readOnly'].includes(rule.level) && !rule.keeps ? rule.path : []))
  const kept = placesInTemp([...ruled, ...(process.env['PATH'] ?? '').split(path.delimiter)])
  return kept.filter((place) => !leadsInto(ownTemp, place))
}

/** Whether a place is a link by which the person finds what lies in the chat's own folder. */
export function leadsInto(ownTemp: string, place: string): boolean {
  const isLink = lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()
  const leadsTo = isLink ? canonicalizeThroughMissing(place) : null
  return leadsTo !== null && isAtOrIn(canonicalizeThroughMissing(ownTemp) ?? ownTemp, leadsTo)
}

/** Those of some places that are in the computer's temporary folders now, without what lies in another one of them. */
export function placesInTemp(places: readonly string[]): string[] {
  const there = [...new Set(places)].filter((place) => isInComputersTemp(place) && statsAt(place))
  return there.filter((place) => !there.some((outer) => outer !== place && isAtOrIn(outer, place)))
}

const isInComputersTemp = (hostPath: string) => TEMP_NAMES.some((name) => path.resolve(hostPath).startsWith(`${name}/`))

const DAY_MS = 24 * 60 * 60_000

/** Makes a folder of a chat's programs, whose time tells when it was last used. */
export function makeUsedFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const now = new Date()
  if (now.getTime() - statSync(folder).mtimeMs > DAY_MS) utimesSync(folder, now, now)
}

/** Where a place of the computer's temporary folders would lie in the chat's own. */
export function placeInOwnTemp(ownTemp: string, place: string): string {
  const name = TEMP_NAMES.find((each) => isAtOrIn(each, place)) ?? '/'
  return path.join(ownTemp, path.relative(name, path.resolve(place)))
}

/**
 * Gives each place that stays at its path an entry in the chat's temporary folder, so that it is listed there, and the sandbox has
 * something to put it over. With a file, its entry goes.
 */
export async function keepListed({ ownTemp, rules, temp }: Layout): Promise<void> {
  if (ownTemp === undefined) return
  makeUsedFolder(ownTemp)
  const kept = temp.flatMap(({ hostRoot }) => (hostRoot === ownTemp ? [] : hostRoot))
  const gone = rules.rules.flatMap((rule) => (rule.file && isInComputersTemp(rule.path) && !statsAt(rule.path) ? rule.path : []))
  for (const place of kept) await atEntry(ownTemp, place, (entry) => makeStandIn(entry, place)).catch(ignoreAgents)
  for (const place of gone) await atEntry(ownTemp, place, removeStandIn).catch(ignoreAgents)
}

/** What the agent itself has put there stays as it is, and what has gone is not missed. */
function ignoreAgents() {}

async function atEntry(ownTemp: string, place: string, work: (entry: Place) => Promise<void>) {
  const entry = placeInOwnTemp(ownTemp, place)
  using folder = holdWithin(ownTemp, path.dirname(entry), { make: true })
  await work(placeIn(folder, path.basename(entry)))
}

/** The most that is copied for the commands of one call. */
const MAX_COPY_BYTES = 100 * 1024 * 1024

/**
 * Copies a file that is to stay at its path, for the programs that run now: their sandbox stands, and shows them the chat's own folder in
 * its place. The next ones find the file itself.
 */
export async function copyForNow(ownTemp: string, place: string): Promise<void> {
  const judge = (real: string) => {
    if (real !== place) throw new Error(`${place} is no longer there`)
  }
  await atPlace(place, { follow: false, judge }, async (source) => {
    const from = await openPlace(source, READ_FLAGS)
    try {
      const stats = await from.stat()
      if (!stats.isFile() || stats.size > MAX_COPY_BYTES) return
      await atEntry(ownTemp, place, async ({ at }) => {
        const to = await open(at, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, 0o600)
        await pipeline(from.createReadStream({ autoClose: false }), to.createWriteStream())
      })
    } finally {
      await from.close()
    }
  }).catch(ignoreAgents)
}

/** No agent makes an empty file that it can't write to; bubblewrap makes its own stand-ins this way too. */
const STAND_IN_MODE = 0o444

async function makeStandIn({ at }: Place, place: string) {
  if (statsAt(place)?.isDirectory()) return mkdir(at)
  await (await open(at, constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, STAND_IN_MODE)).close()
}

async function removeStandIn({ at }: Place) {
  const found = await lstat(at)
  if (found.isFile() && !found.size && (found.mode & 0o777) === STAND_IN_MODE) await unlink(at)
}
