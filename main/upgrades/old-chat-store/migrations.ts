import { isRecord } from '@tesselwick/shared/is-record.ts'
import { fail, ok, unwrap, type Result } from '@tesselwick/shared/result.ts'
import { pause } from '../pause.ts'
import { VERSION_KEY } from './keys.ts'
import { decodeStoredValue, encodeStoredValue, type ChatStore } from './store.ts'

/** What becomes of a stored part: it stays as it is, goes, or another takes its place. */
type PartChange = 'unchanged' | 'remove' | { replace: unknown }
type Migration = (store: ChatStore) => Promise<void>

/** In their order for ever: a store counts how many of them it has seen. Each may run again. */
const MIGRATIONS: readonly Migration[] = [(store) => eachStoredPart(store, withMountNames)]

/** Brings a store up to date. One that is costs the reading of one row. */
export async function runStoreMigrations(store: ChatStore): Promise<Result<void>> {
  const version = store.getItemRaw(VERSION_KEY)
  if (!version.ok) return version
  const pending = MIGRATIONS.slice(typeof version.value === 'number' ? version.value : 0)
  if (!pending.length) return ok()
  try {
    for (const migrate of pending) await migrate(store)
  } catch (error) {
    return fail(error instanceof Error ? error : new Error(String(error)))
  }
  return store.setItemRaw(VERSION_KEY, MIGRATIONS.length)
}

/** Hands over every stored part, one at a time: a long chat holds thousands. Throws for a read or write that fails. */
async function eachStoredPart(store: ChatStore, transform: (part: unknown) => PartChange | Promise<PartChange>): Promise<void> {
  for (const key of unwrap(store.getKeys('parts'))) {
    await pause()
    const part = decodeStoredValue(unwrap(store.getItemRaw(key)))
    if (part === undefined) continue
    const change = await transform(part)
    if (change === 'remove') unwrap(store.removeItem(key))
    else if (change !== 'unchanged') unwrap(store.setItemRaw(key, encodeStoredValue(change.replace)))
  }
}

/** The folders that were sent with a message had a `name`; it is that of their mount. */
function withMountNames(part: unknown): PartChange {
  if (!isRecord(part) || part.type !== 'data-attachments' || !isRecord(part.data)) return 'unchanged'
  const { folders } = part.data
  if (!Array.isArray(folders)) return 'unchanged'
  let isChanged = false
  const renamed = folders.map((folder: unknown) => {
    if (!isRecord(folder) || !('name' in folder) || 'mountName' in folder) return folder
    isChanged = true
    const { name, ...rest } = folder
    return { ...rest, mountName: name }
  })
  return isChanged ? { replace: { ...part, data: { ...part.data, folders: renamed } } } : 'unchanged'
}
