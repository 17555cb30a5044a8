import { lstatSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { renameSync } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { atPlace, atPlaceWithin, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { captureFor } from '../base/capture-exception.ts'
import { hasMoved } from '../base/files/moves.ts'
import { keptElsewhere, mkdirSync, rm, rmSync } from '../base/files/own-data.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import { writeOrigin } from '../files/actions/trash/trash-records.ts'
import { trashThing } from '../files/actions/trash/trash-thing.ts'
import { changesDir, noteChange } from '../shell/changes/journal.ts'
import { type Entry, type FoldedChanges, pathOf, repositoryAround, wasOf } from './fold-changes.ts'
import { currentHash, statHash } from './keep-version.ts'
import { notedVersions } from './noted-versions.ts'
import { createBuildOutputCheck } from './places/build-output.ts'
import { idOf, seeNow } from './places/on-disk.ts'
import { putTogether } from './places/put-together.ts'
import type { TurnChanges } from './turn-changes.ts'

/**
 * Puts what a turn's commands have removed together again. What was the person's goes to the trash. Build output and what the chat's agents
 * had made stay in the store for as long as the reply can be undone.
 */
export async function keepRemoved(turn: TurnChanges): Promise<void> {
  const { chatId, folded, journal } = turn
  /** What the person has opened to the chat may have lain in a folder that is only there for a while. */
  const shown = (entry: Entry): Entry[] => (turn.isShown(entry) ? [entry] : folded.removedIn(entry).flatMap(shown))
  const removed = reallyRemoved(folded)
    .flatMap(shown)
    .filter((entry) => !repositoryAround(entry) && !isLost(entry))
  if (!removed.length) return
  const isOutput = createBuildOutputCheck()
  const made = new Map((await notedVersions(chatId)).flatMap((note) => (note.made ?? []).map(({ id, left }) => [id, left])))
  for (const [index, entry] of removed.entries()) {
    const { call = '', id = '' } = entry.removed ?? {}
    const kept = pathOf(entry, 'found')
    const elsewhere = keptElsewhere(firstCopyIn(folded, entry) ?? '')
    const folder = path.join(elsewhere ?? path.join(changesDir(), 'removed'), journal, `${Date.now().toString(36)}-${index}`)
    const staged = path.join(folder, entry.found.name)
    try {
      mkdirSync(folder, { recursive: true, mode: 0o700 })
      const originals = await putTogether(folded, entry, staged)
      // Nothing stays in a store on another disk, which may be a stick.
      const isPersons = elsewhere !== undefined || (!isOutput(kept) && !isOutput(staged) && !(await isAgents(folded, entry, made)))
      const to = (isPersons && (await trashAs(staged, pathOf(entry, 'before')))) || staged
      const change = { kept, id, to, as: (await idOf(to)) ?? '' }
      noteChange(journal, call, change)
      folded.add({ ...change, call, time: Date.now() })
      for (const each of originals) rmSync(each, { force: true })
      if (elsewhere !== undefined && to !== staged) await rm(path.dirname(folder), { recursive: true, force: true })
    } catch (error) {
      // The originals are still there, and the next look tries again.
      captureFor('file-versions')(error, { chatId })
      await rm(folder, { recursive: true, force: true })
    }
  }
}

/** What was noted as removed can have been refused by the system. */
function reallyRemoved(folded: FoldedChanges): Entry[] {
  const removed = folded.removed()
  const there = removed.filter((entry) => seeNow(pathOf(entry))?.id === entry.removed?.id)
  there.forEach(folded.keepThere)
  // What else was removed from them comes up next.
  return there.length ? reallyRemoved(folded) : removed
}

/** Originals are on the disk from which their files were removed, if that has links. */
function firstCopyIn(folded: FoldedChanges, entry: Entry): string | undefined {
  const { copy, isFolder } = wasOf(entry) ?? {}
  if (!isFolder) return copy
  for (const inside of folded.removedIn(entry)) {
    const found = firstCopyIn(folded, inside)
    if (found !== undefined) return found
  }
  return undefined
}

const isLost = (entry: Entry) => wasOf(entry)?.lost !== undefined

/** Whether earlier replies have made something, and nobody has written in it since. */
async function isAgents(folded: FoldedChanges, entry: Entry, made: ReadonlyMap<string, string | null>): Promise<boolean> {
  const { copy, written = 0 } = wasOf(entry) ?? {}
  const left = made.get(entry.removed?.id ?? '')
  if (left === undefined) return false
  if (!entry.isFolder)
    return (
      left === statHash({ mtimeMs: written, size: entry.removed?.size ?? 0 }) || (copy !== undefined && left === (await currentHash(copy)))
    )
  for (const inside of folded.removedIn(entry)) if (!(await isAgents(folded, inside, made))) return false
  return true
}

/** Moves something of the store to the trash, as if it came from its old place. Returns where it is there, or nothing if no trash takes it. */
async function trashAs(staged: string, from: string): Promise<string | undefined> {
  const { trashItem } = getWorkspaceConfig()
  if (!trashItem) return undefined
  const { env: environment, platform } = process
  const services = {
    by: 'agent' as const,
    environment,
    home: os.homedir(),
    moveToTrash: trashItem,
    platform,
    userId: process.getuid?.() ?? null,
  }
  const trash = (place: Place) => trashThing(place, services)
  try {
    const { trashed } = await atPlaceWithin(path.dirname(staged), staged, (place) =>
      // Other systems only know where a thing lay when it went to the trash.
      platform === 'linux' ? trash(place) : atOldPlace(from, place, trash),
    )
    if (trashed === null) return undefined
    await writeOrigin(trashed, from)
    await hasMoved({ from, to: trashed, kind: 'trashed', by: 'agent' })
    return trashed
  } catch (error) {
    if (lstatSync(staged, { throwIfNoEntry: false })) return undefined
    throw error
  }
}

function atOldPlace<Answer>(from: string, place: Place, work: (place: Place) => Promise<Answer>): Promise<Answer> {
  const judge = (real: string) => {
    if (real !== from || lstatSync(from, { throwIfNoEntry: false })) throw withCode('EEXIST', `something else is at ${from}`)
  }
  return atPlace(from, { follow: false, judge }, async (old) => {
    renameSync(place.at, old.at)
    try {
      return await work(old)
    } catch (error) {
      renameSync(old.at, place.at)
      throw error
    }
  })
}
