import { atom } from 'jotai'
import { logger } from '../lib/window-logger.ts'
import { rpcClient } from '../rpc/client.ts'

const DEFAULTS = { context_ring: false, suggestions_from_your_chats: false }
/** The workspace's experiments, by name. */
export type Features = typeof DEFAULTS & Record<string, boolean>

const flagsAtom = atom<Features>(DEFAULTS)

/** Follows the main process while anybody reads it, and keeps the last flags after that. */
flagsAtom.onMount = (set) => {
  const released = new AbortController()
  void (async () => {
    try {
      const records = await rpcClient.preferences.live.get.call(undefined, { signal: released.signal })
      for await (const { features } of records) set({ ...DEFAULTS, ...features })
    } catch (error) {
      if (!released.signal.aborted) logger.error('Error listening to feature updates', error)
    }
  })()
  return () => released.abort()
}

export const featuresAtom = atom((get) => get(flagsAtom))
