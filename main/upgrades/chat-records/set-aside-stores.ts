import { readdirSync } from 'node:fs'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { entryExists, moveEntryWhole } from '../entries.ts'
import { CHAT_DB_FILE_NAME } from '../old-names.ts'
import { pause } from '../pause.ts'
import { stampOf, type StoreFile } from './chat-folder.ts'
import type { ConvertedChat } from './convert-workspace-chats.ts'

/** The entry of the machine folder that keeps the stores of converted chats. */
const SET_ASIDE_CHAT_DB = 'chat-databases'

/** Moves the store of every chat that holds its records out of the workspace. What can't be moved is left for the next launch. */
export async function setAsideStores(done: string[], chats: readonly ConvertedChat[], machineDir: string): Promise<void> {
  const folder = path.join(machineDir, SET_ASIDE_CHAT_DB)
  let names: Set<string> | undefined
  let moved = 0
  let left = 0
  for (const { dir, outcome } of chats) {
    if (outcome.kind !== 'converted' && outcome.kind !== 'already-converted') continue
    await pause()
    names ??= new Set(namesIn(folder).map(stemOf))
    const name = nameFor(path.basename(dir), outcome.store, names)
    names.add(name)
    const waiting = [...outcome.store]
    try {
      for (const file of waiting) checkUnchanged(file)
      // The store itself goes first. What stays beside its place is known by that, and follows it.
      for (let file = waiting[0]; file; file = waiting[0]) {
        const place = path.join(folder, `${name}.db${suffixOf(file)}`)
        if (entryExists(place)) throw new Error(`${place} is already there`)
        moveEntryWhole(file.path, place)
        waiting.shift()
        moved++
      }
    } catch (error) {
      left += waiting.length
      for (const file of waiting) done.push(`could not move ${file.path} out of the workspace (${String(error)}); left it there`)
    }
  }
  if (moved) done.push(`set ${moved} converted chat database(s) aside`)
  if (left) done.push(`left ${left} converted chat database(s) in the workspace for the next launch`)
}

const suffixOf = (file: StoreFile) => path.basename(file.path).slice(CHAT_DB_FILE_NAME.length)
/** No chat's id holds a dot. */
const stemOf = (entry: string) => entry.split('.', 1)[0]

/**
 * A chat can come back with another store, from a computer with an older app, and each store keeps its own files beside it: a log
 * beside another database than its own would spoil that one.
 */
function nameFor(chat: string, store: readonly StoreFile[], names: ReadonlySet<string>): string {
  let name = chat
  let last = chat
  for (let number = 2; names.has(name); number++) {
    last = name
    name = `${chat} ${number}`
  }
  // What a launch left behind that ended within this.
  return store.some((file) => !suffixOf(file)) ? name : last
}

/** A sync service may have brought a newer store since it was read, with words that no record holds. */
function checkUnchanged({ path: file, stamp }: StoreFile) {
  if (stampOf(file) !== stamp) throw new Error('it has changed since it was read')
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  }
}
