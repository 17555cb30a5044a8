import { constants, lstatSync, statSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { atPlace, holdWithin, openPlace, placeInHeldFolder, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { chatTempDir, TEMP_NAMES } from '@tesselwick/workspace/lib/files/open-places.ts'
import { NO_FOLLOW, READ_FLAGS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { mkdir, open, unlink } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { mkdirSync, utimesSync } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { canonicalizeThroughMissing, statsAt } from '../../permissions/places/host-paths.ts'
import type { Layout } from '../contracts.ts'
import { bubblewrapState } from '../sandbox/bubblewrap/state.ts'

// On Linux, each chat in the sandbox has its own temporary folder. Everything that works for the chat knows it under the names below. Of
// the computer's own folders with these names, the chat sees only what it was given access to.

/** The folder that stands for `/tmp` in a chat; undefined if the chat uses the computer's own. */
export function ownTempOf(chatId: string): string | undefined {
  if (chatId === WINDOW_ID || !chatsHaveOwnTemp()) return undefined
  const folder = chatTempDir(chatId)
  return canonicalizeThroughMissing(folder) ?? folder
}

export function chatsHaveOwnTemp(): boolean {
  const { nativeSandbox, tempFolders } = getWorkspaceConfig()
  return process.platform === 'linux' && !tempFolders && nativeSandbox && isSandboxed()
}

/**
 * While the sandbox doesn't work, each check starts a program and waits for it. Paths are resolved all the time, so don't check more often
 * than this.
 */
const LOOK_AGAIN_MS = 60_000
let failedAt = -Infinity

function isSandboxed(): boolean {
  if (performance.now() - failedAt < LOOK_AGAIN_MS) return false
  const works = bubblewrapState() === 'works'
  if (!works) failedAt = performance.now()
  return works
}

/** The places in the computer's temporary folders that remain visible to a chat: those that its rules open, and folders on the PATH. */
export function keptInTemp({ rules }: RuleSet, ownTemp: string): string[] {
  const ruled = rules.flatMap((rule) => (['allow', 'readOnly'].includes(rule.level) && !rule.keeps ? rule.path : []))
  const kept = placesInTemp([...ruled, ...(process.env['PATH'] ?? '').split(path.delimiter)])
  return kept.filter((place) => !leadsInto(ownTemp, place))
}

/** Whether a place is a link through which the person finds something in the chat's own folder. */
export function leadsInto(ownTemp: string, place: string): boolean {
  const isLink = lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()
  const leadsTo = isLink ? canonicalizeThroughMissing(place) : null
  return leadsTo !== null && isAtOrIn(canonicalizeThroughMissing(ownTemp) ?? ownTemp, leadsTo)
}

/** Those places that exist in the computer's temporary folders, without places inside another one of them. */
export function placesInTemp(places: readonly string[]): string[] {
  const there = [...new Set(places)].filter((place) => isInComputersTemp(place) && statsAt(place))
  return there.filter((place) => !there.some((outer) => outer !== place && isAtOrIn(outer, place)))
}

const isInComputersTemp = (hostPath: string) => TEMP_NAMES.some((name) => path.resolve(hostPath).startsWith(`${name}/`))

/**
 * Where things are that the person named in a temporary folder before there was anything. Each can have become a folder since, in which they
 * look around.
 */
export const namedBeforeMade = ({ ownTemp, rules }: Pick<Layout, 'ownTemp' | 'rules'>): string[] =>
  rules.rules.flatMap(({ file, level, path: place }) =>
    file && level === 'allow' && isInComputersTemp(place) ? (ownTemp === undefined ? place : placeInOwnTemp(ownTemp, place)) : [],
  )

const DAY_MS = 24 * 60 * 60_000

/** Creates a folder for a chat's programs. The folder's time records its last use. */
export function makeUsedFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const now = new Date()
  if (now.getTime() - statSync(folder).mtimeMs > DAY_MS) utimesSync(folder, now, now)
}

/** Where a place in the computer's temporary folders would be in the chat's own. */
export function placeInOwnTemp(ownTemp: string, place: string): string {
  const name = TEMP_NAMES.find((each) => isAtOrIn(each, place)) ?? '/'
  return path.join(ownTemp, path.relative(name, path.resolve(place)))
}

/**
 * Creates an entry in the chat's temporary folder for each place that remains visible. This way the place is listed, and the sandbox has
 * something to mount it on. If the file behind an entry is gone, removes the entry.
 */
export async function keepListed({ ownTemp, rules, temp }: Layout): Promise<void> {
  if (ownTemp === undefined) return
  makeUsedFolder(ownTemp)
  const kept = temp.flatMap(({ hostRoot }) => (hostRoot === ownTemp ? [] : hostRoot))
  const gone = rules.rules.flatMap((rule) => (rule.file && isInComputersTemp(rule.path) && !statsAt(rule.path) ? rule.path : []))
  for (const place of kept) await atEntry(ownTemp, place, (entry) => makeStandIn(entry, place)).catch(ignoreAgents)
  for (const place of gone) await atEntry(ownTemp, place, removeStandIn).catch(ignoreAgents)
}

/** Errors don't matter here: what the agent has put there stays, and missing files aren't needed. */
function ignoreAgents() {}

async function atEntry(ownTemp: string, place: string, work: (entry: Place) => Promise<void>) {
  const entry = placeInOwnTemp(ownTemp, place)
  using folder = holdWithin(ownTemp, path.dirname(entry), { make: true })
  await work(placeInHeldFolder(folder, path.basename(entry)))
}

/** The largest file to copy for the commands of a call. */
const MAX_COPY_BYTES = 100 * 1024 * 1024

/**
 * Copies a file that is now visible to the chat for programs that are already running. Their sandbox was set up earlier, and shows them the
 * chat's own folder there. Programs started later see the file itself.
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

/** The mode of stand-ins. Agents don't create empty files that they can't write to. bubblewrap makes its own stand-ins in the same way. */
const STAND_IN_MODE = 0o444

async function makeStandIn({ at }: Place, place: string) {
  if (statsAt(place)?.isDirectory()) return mkdir(at)
  await (await open(at, constants.O_CREAT | constants.O_EXCL | NO_FOLLOW, STAND_IN_MODE)).close()
}

async function removeStandIn({ at }: Place) {
  const found = await lstat(at)
  if (found.isFile() && !found.size && (found.mode & 0o777) === STAND_IN_MODE) await unlink(at)
}
