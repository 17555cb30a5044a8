import { lstatSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { rmSync, symlinkSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { holdWithin, type HeldPath } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { chatTempDir, TEMP_NAMES } from '@tesselwick/workspace/lib/files/open-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { addGrants, chatGrants } from '../../permissions/grants/chat-grants.ts'
import { canonicalizeThroughMissing, statsAt } from '../../permissions/places/host-paths.ts'
import { accountCanWrite } from '../../permissions/rules/folder-to-ask-for.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import type { Layout } from '../contracts.ts'
import { copyForNow, leadsInto, ownTempOf, placeInOwnTemp } from './chat-temp.ts'
import { mountsOf, resolveHostPath } from './layout.ts'
import { sessionLayout } from './session-layout.ts'
import { chosenTempFolders } from './spelling.ts'

// A chat with its own temporary folder sees nothing of the computer's. But if the person names a file there, or an app's server does in its
// answer, the agent must still be able to find it.

/** For a long log, the first names are enough. */
const MOST_NAMED = 50
const LONGEST_NAME = 500
const NAMED = /(?<![\w.~/-])(?:file:\/\/)?(?=\/(?:var\/)?tmp\/[^\s/])/g
/** Characters that can come after a name, but also within one. */
const MAY_END_NAME = /(?=[\s"'`<>()[\]{},;:!?*|])/
const CLOSING_SIGNS = /[\s"'`<>()[\]{},;:!?*|.]+$/

/**
 * Makes places in the computer's temporary folders visible to a chat because the person named them. Never pass what others wrote, such as
 * the title of a page or a choice on the agent's card.
 */
export async function keepNamedInTemp(chatId: ChatId, named: readonly string[]): Promise<void> {
  await keepInTemp(chatId, named, placeMeant)
}

/**
 * Makes the files in the computer's temporary folders visible to a chat that an app's server on this computer has just made for it. Other
 * files that its answer names stay hidden, since the agent may have told the server what to answer.
 */
export async function keepMadeInTemp(chatId: ChatId, answer: string, since: number): Promise<void> {
  const ownTemp = ownTempOf(chatId)
  if (ownTemp === undefined) return
  const made = placesNamed(answer).filter((place) => isMadeSince(place, since))
  // A server answers a running command, and the same script may go on to use the file.
  for (const place of await keepInTemp(chatId, made, (place) => place)) await copyForNow(ownTemp, place)
}

/** How far the time of a new file may lie behind the clock. */
const CLOCK_STEP_MS = 10

function isMadeSince(place: string, since: number): boolean {
  const stats = statsAt(place)
  return !!stats?.isFile() && stats.birthtimeMs >= since - CLOCK_STEP_MS
}

async function keepInTemp(chatId: ChatId, named: readonly string[], placeFor: PlaceFor): Promise<string[]> {
  const inTemp = named.filter(isInTemp)
  if (!inTemp.length) return []
  const layout = await sessionLayout({ chatId })
  const places = [...new Set(inTemp.flatMap((place) => placeToKeep(place, layout, placeFor) ?? []))]
  const grants = places.map((place) => ({ path: place, source: SOURCE, ...(!isFolder(place) && { kind: 'file' as const }) }))
  if (grants.length) await addGrants(chatId, grants)
  return places
}

const SOURCE = 'named'
const namedBefore = (chatId: ChatId) => chatGrants(chatId).flatMap((grant) => (grant.source === SOURCE ? grant.path : []))

/**
 * Someone who asks for a file at `/tmp/report.pdf` looks for it there. If nothing had that name before, the file is in the chat's own
 * folder. This creates a link to it.
 */
export function showNamedInTemp(chatId: ChatId): void {
  const ownTemp = ownTempOf(chatId)
  if (ownTemp === undefined) return
  for (const place of namedBefore(chatId)) {
    const own = placeInOwnTemp(ownTemp, place)
    const found = lstatSync(own, { throwIfNoEntry: false })
    // If the agent had put a link there, the person would write to somewhere else through it.
    if (!found || found.isSymbolicLink() || lstatSync(place, { throwIfNoEntry: false })) continue
    atTemp(place, (at) => symlinkSync(own, at))
  }
}

/** Removes these links again. */
export function hideNamedInTemp(chatId: ChatId): void {
  const ownTemp = chatTempDir(chatId)
  for (const place of namedBefore(chatId)) if (leadsInto(ownTemp, place)) atTemp(place, (at) => rmSync(at, { force: true }))
}

/** Other chats may write in the computer's temporary folders, and could swap one for a link. */
function atTemp(place: string, work: (at: HeldPath) => void) {
  try {
    using folder = holdWithin(TEMP_NAMES.find((name) => isAtOrIn(name, place)) ?? '', path.dirname(place))
    work(folder.at(path.basename(place)))
  } catch {
    // Somebody else has put something there in this moment.
  }
}

/** The places named in a text. A name can contain spaces and punctuation, so the longest one that exists counts, or else the shortest. */
export function placesNamed(text: string): string[] {
  return Array.from(text.matchAll(NAMED).take(MOST_NAMED), ({ 0: scheme, index }) => {
    const start = index + scheme.length
    const parts = (text.slice(start, start + LONGEST_NAME).split('\n', 1)[0] ?? '').split(MAY_END_NAME)
    const names = parts.map((_part, last) => nameIn(parts.slice(0, last + 1).join(''), scheme !== ''))
    return names.findLast((name) => statsAt(name)) ?? names[0] ?? ''
  }).filter(isInTemp)
}

function nameIn(text: string, isAddress: boolean): string {
  const name = text.replace(CLOSING_SIGNS, '')
  try {
    return path.resolve(isAddress ? decodeURIComponent(name) : name)
  } catch {
    return path.resolve(name)
  }
}

const isInTemp = (place: string) => TEMP_NAMES.some((name) => place !== name && isAtOrIn(name, place))
const isFolder = (place: string) => statsAt(place)?.isDirectory() ?? false

/** Returns the place to make visible for a named one. `holdsOthers` tells whether a place contains some that have rules of their own. */
type PlaceFor = (named: string, holdsOthers: (place: string) => boolean) => string

/**
 * If the person names a file, they mean the work around it. So the chat gets the outermost folder around it that belongs to the person. What
 * doesn't exist yet is for the agent to make.
 */
const placeMeant: PlaceFor = (named, holdsOthers) => {
  const name = TEMP_NAMES.find((each) => isAtOrIn(each, named)) ?? ''
  const steps = path.relative(name, named).split(path.sep)
  const way = steps.map((_step, last) => path.join(name, ...steps.slice(0, last + 1)))
  return way.find((place) => !statsAt(place) || (accountCanWrite(place) && !holdsOthers(place))) ?? named
}

function placeToKeep(named: string, layout: Layout, placeFor: PlaceFor): string | undefined {
  if (!isOnlyInTemp(named, layout)) return undefined
  const others = [...mountsOf(layout).map(({ hostRoot }) => hostRoot), ...layout.rules.rules.map((each) => each.path)]
  const holdsOthers = (place: string) => others.some((other) => isAtOrIn(place, other))
  const found = placeFor(named, holdsOthers)
  const stats = statsAt(found)
  return !stats || ((stats.isFile() || stats.isDirectory()) && !holdsOthers(found)) ? found : undefined
}

/** Whether a place is nothing but a part of the temporary folder that the chat uses, whatever that is. */
function isOnlyInTemp(named: string, layout: Layout): boolean {
  const { level, rule } = reachOf(layout.rules, named, 'write')
  if (layout.ownTemp !== undefined)
    return (
      resolveHostPath(layout, named)?.mount.hostRoot === layout.ownTemp &&
      level === 'ask' &&
      !rule &&
      canonicalizeThroughMissing(named) === named
    )
  // The chat can use all of it anyway. But people look around only in what they named, so only that is searched for repositories.
  const name = TEMP_NAMES.find((each) => isAtOrIn(each, named)) ?? ''
  const isWhereItSays =
    canonicalizeThroughMissing(named) === path.join(canonicalizeThroughMissing(name) ?? name, path.relative(name, named))
  return level === 'allow' && rule !== undefined && chosenTempFolders().folders.includes(rule.path) && isWhereItSays
}
