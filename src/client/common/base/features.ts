import { atom } from 'jotai'
import type { FeatureName } from '../../../shared/feature-flags.ts'
import { logger } from './window-logger.ts'
import { rpcClient } from './rpc/client.ts'

/** The workspace's experiments, by name. A missing one is off. */
type Features = Readonly<Partial<Record<FeatureName, boolean>>>

const flagsAtom = atom<Features>({})

/** Follows the main process while the atom is in use, and keeps the last flags after that. */
flagsAtom.onMount = (set) => {
  const released = new AbortController()
  void (async () => {
    try {
      for await (const flags of await rpcClient.features.live.getAll.call(undefined, { signal: released.signal })) set(flags)
    } catch (error) {
      if (!released.signal.aborted) logger.error('Error listening to feature updates', error)
    }
  })()
  return () => released.abort()
}

export const featuresAtom = atom((get) => get(flagsAtom))
