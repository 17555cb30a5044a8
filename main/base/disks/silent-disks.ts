import { lstatSync, readlinkSync } from 'node:fs'
import path from 'node:path'
import { withinTimeout } from '@tesselwick/shared/bounded-waits.ts'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { joint } from '@tesselwick/shared/joint.ts'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import type { OnDisk } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { MAX_LINKS } from '@tesselwick/workspace/lib/files/own-file.ts'
import { inBytes } from '@tesselwick/workspace/lib/files/path-bytes.ts'
import { getWorkspaceConfig } from '../workspace-config.ts'
import { isOnOtherDisk, leftByDisks, personsDisks } from './mounts.ts'

// A network disk whose server is gone, or a stick that hangs, blocks whoever touches it, some for ever. So the app first asks another
// process whether the person's disks answer, and then stays away from those that don't.

/** Looks at a place from another process, and answers "unknown" if its disk doesn't answer in time. */
export const lookingAtDisks = joint<(place: string) => Promise<OnDisk | undefined>>('lookingAtDisks', async (at) => ({ at, is: 'folder' }))

/** The tops of disks, and single folders on them, that gave no answer when they were last asked. */
let silent: readonly string[] = []
/** Where unplugged disks were, which give no answer either. Whether one is back can be told at any time. */
let left: readonly string[] = []
let isLeftKnown = false
const asked = new Map<string, Promise<void>>()

/** How long to wait for a place that was silent before. It is asked again all the same. */
const STILL_SILENT_MS = 200

/**
 * Finds out which disks answer. Wait for this before a change or a request that looks at folders of the person's choice. `chosen` are such
 * folders: one that leads to several servers, as the file manager's does, can answer while a server in it doesn't. Without the workspace's
 * own disk nothing can go on, so this waits for it.
 */
export async function hearDisks(chosen: readonly string[] = []): Promise<void> {
  await untilDiskAnswers(getWorkspaceConfig().rootDir)
  const disks = personsDisks().map(({ at }) => at)
  const isOnDisk = (place: string) => isOnOtherDisk(place, disks)
  left = leftByDisks()
  isLeftKnown = false
  silent = silent.filter(isOnDisk)
  const places = Array.from(new Set([...disks, ...chosen.filter(isOnDisk)]))
  const [heard, unheard] = [false, true].map((isSilent) => places.filter((place) => silent.includes(place) === isSilent))
  // Places that are asked for together are answered together, so those that were silent must not hold up the others.
  await Promise.all(heard.map((place) => asked.get(place) ?? ask(place)))
  // If a silent one is being asked already, somebody has just waited for it.
  const again = unheard.filter((place) => !asked.has(place))
  await Promise.all(again.map((place) => withinTimeout(ask(place), STILL_SILENT_MS, () => undefined)))
}

/**
 * The same for the disks to which these places lead, also through links, while no workspace is open yet. `prepare` is called if there are any.
 */
export async function hearPlaces(places: readonly string[], disks: readonly string[], prepare: () => Promise<void>): Promise<void> {
  const reached = new Set(places.flatMap((place) => silentPlaceOn(place, disks) ?? []))
  if (!reached.size) return
  await prepare()
  await Promise.all(Array.from(reached, (place) => asked.get(place) ?? ask(place)))
}

function ask(place: string): Promise<void> {
  const isSilent = async () => (await lookingAtDisks()(place))?.is === 'unknown'
  const answer = (async () => {
    // A sleeping disk or a busy computer gets a second chance.
    const isStill = (await isSilent()) && (silent.includes(place) || (await isSilent()))
    asked.delete(place)
    const others = silent.filter((other) => other !== place)
    silent = isStill ? [...others, place] : others
  })()
  asked.set(place, answer)
  return answer
}

/** The places that don't answer now, for a thread that can't ask. */
export function silentPlaces(): readonly string[] {
  if (!left.length) return silent
  if (!isLeftKnown) {
    const now = new Set(mounts().map(({ at }) => at))
    left = left.filter((at) => !now.has(at))
    // Rules can name thousands of places, and all are looked at in one go.
    isLeftKnown = true
    queueMicrotask(() => (isLeftKnown = false))
  }
  return [...silent, ...left]
}
export const noteSilentPlaces = (places: readonly string[]): void => void (silent = places)

/** Whether a path leads to a disk that doesn't answer, also through links. Touches nothing on such a disk. */
export const isOnSilentDisk = (hostPath: string): boolean => silentPlaceOn(hostPath) !== undefined

/** Where the way to a path reaches a disk that doesn't answer, or one of the given disks. */
export function silentPlaceOn(hostPath: string, disks = silentPlaces()): string | undefined {
  const last = disks.length ? Array.from(stepsTo(hostPath, disks)).at(-1) : undefined
  return last?.isSilent ? last.at : undefined
}

type Step = { at: string; target?: string; isSilent?: boolean }

/**
 * The way to a path, name by name. The target of a link is walked like the path itself, including any "..". Ends at a disk that doesn't
 * answer.
 */
export function* stepsTo(hostPath: string, disks = silentPlaces()): Generator<Step> {
  const { root } = path.parse(path.resolve(hostPath))
  const names = path.resolve(hostPath).slice(root.length).split(path.sep)
  let links = 0
  for (let at = root; names.length > 0 && links < MAX_LINKS;) {
    const step = path.join(at, names.shift() ?? '')
    const isSilent = disks.some((place) => isAtOrIn(place, step))
    const target = isSilent ? undefined : linkTarget(step)
    yield { at: step, ...(target !== undefined && { target }), isSilent }
    if (isSilent) return
    if (target === undefined) {
      at = step
      continue
    }
    links++
    const from = path.isAbsolute(target) ? path.parse(target).root : at
    names.unshift(...target.slice(path.isAbsolute(target) ? from.length : 0).split(path.sep))
    at = from
  }
}

export function linkTarget(hostPath: string): string | undefined {
  try {
    const place = inBytes(hostPath)
    return lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(place, 'utf8') : undefined
  } catch {
    // Nothing there can be looked at. The caller treats it as missing.
    return undefined
  }
}
