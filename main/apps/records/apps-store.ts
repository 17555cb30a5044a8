import { currentPlace } from '@tesselwick/workspace/lib/files/open-places.ts'
import { inTurn } from '@tesselwick/workspace/lib/files/turns.ts'
import { APPS_DOMAIN } from '@tesselwick/workspace/lib/synced/domains.ts'
import type { SyncedPlace } from '@tesselwick/workspace/lib/synced/synced-files.ts'
import { withChangedFields, type SyncedOp } from '@tesselwick/workspace/lib/synced/synced-lines.ts'
import { openSyncedStore, type SyncedStore } from '@tesselwick/workspace/lib/synced/synced-store.ts'
import { logger } from '../../base/logger.ts'
import { APP_PREFIX } from './app-record.ts'

const open = new Map<string, Promise<SyncedStore>>()
const keyOf = ({ device, devicesDir }: SyncedPlace) => `apps of ${device} in ${devicesDir}`

/** The store of apps that all computers of the workspace share. Opened once per place. */
export function appsStore(place: SyncedPlace = currentPlace()): Promise<SyncedStore> {
  const key = keyOf(place)
  let opening = open.get(key)
  if (!opening) {
    opening = openSyncedStore({
      ...place,
      domain: APPS_DOMAIN,
      onError: (error) => logger.warn("Apps: could not read another device's changes", error),
    })
    open.set(key, opening)
    opening.catch(() => open.delete(key))
  }
  return opening
}

/** Computes the changes from the store's current state. */
type MakeWrite<Answer> = (store: Pick<SyncedStore, 'entries' | 'get'>) => { ops: readonly SyncedOp[]; result: Answer }

/** Changes the apps. Writes run one at a time, so that each sees the results of the earlier ones. */
export function writeApps<Answer>(make: MakeWrite<Answer>): Promise<Answer> {
  const place = currentPlace()
  return inTurn(keyOf(place), async () => {
    const store = await appsStore(place)
    await store.look()
    const { ops, result } = make(store)
    // An icon's name and bytes belong together.
    await store.apply(ops.map((op) => (op.key.startsWith(APP_PREFIX) ? withChangedFields(op, store.get(op.key)) : op)))
    return result
  })
}

/** Calls back on each change of the apps, from any computer. Resolves, once it is listening, to a function that stops this. */
export const subscribeApps = async (onChange: () => void): Promise<() => void> => (await appsStore()).subscribe(onChange)

export async function knownApps(): Promise<ReadonlySet<string>> {
  const keys = (await appsStore()).entries(APP_PREFIX).keys()
  return new Set(Array.from(keys, (key) => key.slice(APP_PREFIX.length)))
}
