import { readdirSync } from 'node:fs'
import path from 'node:path'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { entryExists, moveEntryWhole } from '../entries.ts'
import { CHAT_DB_FILE_NAME } from '../old-names.ts'
import { pause } from '../pause.ts'
import { fileStamp, type StoreFile } from './chat-folder.ts'
import type { ConvertedChat } from './convert-workspace-chats.ts'

/** The subfolder of the machine folder with the stores of converted chats. */
const SET_ASIDE_CHAT_DB = 'chat-databases'

/** Moves the stores of all converted chats out of the workspace. A store that can't be moved stays until the next launch. */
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
      // Move the database first. If the remaining files are left behind, they are recognized by its absence and moved later.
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
/** A chat's id never contains a dot. */
const stemOf = (entry: string) => entry.split('.', 1)[0]

/**
 * Returns the name for a store that is set aside. A chat can come back with another store, from a computer with an older app. Each store's
 * files must stay together, because a log beside the wrong database would damage it.
 */
function nameFor(chat: string, store: readonly StoreFile[], names: ReadonlySet<string>): string {
  let name = chat
  let last = chat
  for (let number = 2; names.has(name); number++) {
    last = name
    name = `${chat} ${number}`
  }
  // These files belong to a store that an interrupted launch has already moved in part.
  return store.some((file) => !suffixOf(file)) ? name : last
}

/**
 * Throws if the store has changed since it was read. A sync service may have delivered a newer one, with messages that aren't in the
 * records.
 */
function checkUnchanged({ path: file, stamp }: StoreFile) {
  if (fileStamp(file) !== stamp) throw new Error('it has changed since it was read')
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return []
    throw error
  }
}
