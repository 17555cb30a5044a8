import { isRecord } from '@tesselwick/shared/is-record.ts'
import { fail, ok, unwrap, type Result } from '@tesselwick/shared/result.ts'
import { pause } from '../pause.ts'
import { VERSION_KEY } from './keys.ts'
import { decodeStoredValue, encodeStoredValue, type ChatStore } from './store.ts'

/** What to do with a stored part: keep it, remove it or replace it. */
type PartChange = 'unchanged' | 'remove' | { replace: unknown }
type Migration = (store: ChatStore) => Promise<void>

/** Their order must never change, because a store remembers how many were applied. Each can safely run again. */
const MIGRATIONS: readonly Migration[] = [(store) => eachStoredPart(store, withMountNames)]

/** Applies missing migrations to a store. For an up-to-date store, this only reads one row. */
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

/** Passes on stored parts one at a time, because a long chat has thousands. Throws if reading or writing fails. */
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

/** Folders sent with a message used to have a `name`, which is now the name of their mount. */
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
