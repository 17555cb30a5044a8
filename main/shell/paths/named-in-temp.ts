import { lstatSync, symlinkSync, unlinkSync } from 'node:fs'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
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

// A chat with its own temporary folder sees nothing of the computer's. But if the person names a file there, or an app's server does in its
// answer, the agent must still be able to find it.

/** For a long log, the first names are enough. */
const MOST_NAMED = 50
const LONGEST_NAME = 500
const NAMED = /(?<![\w.~/-])(?:file:\/\/)?(?=\/(?:var\/)?tmp\/[^\s/])/g
/** Characters that can come after a name, but also within one. */
const MAY_END_NAME = /(?=[\s"'`<>()[\]{},;:!?*|])/
const CLOSING_SIGNS = /[\s"'`<>()[\]{},;:!?*|.]+$/

/** Makes the places in the computer's temporary folders that a text names visible to a chat. */
export async function keepNamedInTemp(chatId: ChatId, text: string, by: 'app' | 'person'): Promise<void> {
  const ownTemp = ownTempOf(chatId)
  if (!text.includes('/tmp/') || ownTemp === undefined) return
  const layout = await sessionLayout({ chatId })
  const places = new Set(placesNamed(text).flatMap((place) => placeToKeep(place, layout, by) ?? []))
  const grants = [...places].map((place) => ({ path: place, source: SOURCE, ...(!isFolder(place) && { kind: 'file' as const }) }))
  if (grants.length) await addGrants(chatId, grants)
  // A server answers a running command, and the same script may go on to use the file.
  if (by === 'app') for (const { kind, path: place } of grants) if (kind) await copyForNow(ownTemp, place)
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
    try {
      symlinkSync(own, place)
    } catch {
      // Somebody else has put something there in this moment.
    }
  }
}

/** Removes these links again. */
export function hideNamedInTemp(chatId: ChatId): void {
  const ownTemp = chatTempDir(chatId)
  for (const place of namedBefore(chatId)) if (leadsInto(ownTemp, place)) unlinkSync(place)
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

/**
 * The place to make visible for a named one; undefined if there is none. If the person names a file, they mean the work around it. So the
 * chat gets the outermost folder around it that belongs to the person. An app's server works for all chats, so the chat gets only what the
 * server names.
 */
function placeToKeep(named: string, layout: Layout, by: 'app' | 'person'): string | undefined {
  const held = resolveHostPath(layout, named)?.mount
  const { level, rule } = reachOf(layout.rules, named, 'write')
  if (held?.hostRoot !== layout.ownTemp || level !== 'ask' || rule || canonicalizeThroughMissing(named) !== named) return undefined
  const name = TEMP_NAMES.find((each) => isAtOrIn(each, named)) ?? ''
  const steps = path.relative(name, named).split(path.sep)
  const way = steps.map((_step, last) => path.join(name, ...steps.slice(0, last + 1)))
  const others = [...mountsOf(layout).map(({ hostRoot }) => hostRoot), ...layout.rules.rules.map((each) => each.path)]
  const holdsOthers = (place: string) => others.some((other) => isAtOrIn(place, other))
  const own = by === 'person' ? way.find((place) => !statsAt(place) || (accountCanWrite(place) && !holdsOthers(place))) : undefined
  const found = own ?? (holdsOthers(named) ? undefined : named)
  const stats = found === undefined ? undefined : statsAt(found)
  return stats ? (stats.isFile() || stats.isDirectory() ? found : undefined) : own
}
