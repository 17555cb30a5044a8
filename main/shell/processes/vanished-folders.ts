import path from 'node:path'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { watchOne } from '@tesselwick/workspace/lib/files/watch-devices.ts'
import { captureFor } from '../../base/capture-exception.ts'
import { isOnSilentDisk } from '../../base/disks/silent-disks.ts'
import { reachOf, realPlaceOf } from '../../permissions/rules/reach.ts'
import { folderIdAt } from '../paths/look-at.ts'
import { endWhatMayChange } from './closed-folders.ts'

// On Linux, a mount keeps a closed folder closed to programs that may change the folder around it, and it goes with the closed folder. Whatever
// comes to its place is open to those that run already, so these end as soon as it is gone. The same is true of files. But programs save many
// files by a new one, and each time all that an agent has running would end.

/** Closed folders by their real paths, each with what tells it from a later one. */
const closed = new Map<string, string>()
/** The folders around them, with the names that matter there. */
const watched = new Map<string, { names: Set<string>; stop: () => void }>()

const capture = captureFor('closed-folders')

/** Call this before programs start that these rules hold. */
export function watchClosedFolders(rules: RuleSet): void {
  if (process.platform !== 'linux') return
  for (const rule of rules.rules) {
    // The app makes and removes its own folders, and only those that the person closed have something of theirs.
    if (rule.level === 'allow' || rule.level === 'readOnly' || rule.source === 'system' || rule.dotEntries || rule.file) continue
    const place = realPlaceOf(rules, rule)
    if (place === undefined || closed.has(place) || isOnSilentDisk(place)) continue
    const around = changeableAround(rules, place)
    const id = around.length > 0 ? folderIdAt(place) : undefined
    if (id === undefined) continue
    closed.set(place, id)
    for (const at of around) watch(path.dirname(at), path.basename(at))
  }
}

/** Call this once no program runs any more. */
export function forgetClosedFolders(): void {
  for (const { stop } of watched.values()) stop()
  watched.clear()
  closed.clear()
}

/** A place and the folders above it that can be replaced, which are those that lie in one that agents may change. */
function changeableAround(rules: RuleSet, place: string): string[] {
  const found: string[] = []
  for (let at = place; path.dirname(at) !== at && reachOf(rules, path.dirname(at), 'write').level === 'allow'; at = path.dirname(at))
    found.push(at)
  return found
}

function watch(folder: string, name: string) {
  const known = watched.get(folder)
  if (known) return void known.names.add(name)
  const names = new Set([name])
  const heard = (changed: string | undefined) => {
    if (changed === undefined || names.has(changed)) endWhereGone()
  }
  watched.set(folder, { names, stop: watchOne(folder, { persistent: false }, heard, endWhereGone) })
}

function endWhereGone() {
  for (const [place, id] of closed) {
    if (folderIdAt(place) === id) continue
    closed.delete(place)
    void endWhatMayChange([path.dirname(place)]).catch(capture)
  }
}
