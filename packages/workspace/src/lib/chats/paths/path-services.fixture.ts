import { existsSync, statSync } from 'node:fs'
import type { ChatPathServices } from './path-services.ts'

/** Finds files by their own paths, as if nothing had been moved and everything were open to the chat. */
export const plainPathServices = (changes: Partial<ChatPathServices> = {}): ChatPathServices => ({
  absoluteOnDisk: async (at) => ({ at, isClosed: false }),
  filesFolder: '/files',
  find: async (at) => (existsSync(at) ? { at, is: statSync(at).isDirectory() ? 'folder' : 'file' } : undefined),
  hostPathOf: (given) => given,
  movedOutputOf: () => undefined,
  placesAfter: () => [],
  shellPath: (given) => given,
  toldEnvironments: async () => ({ told: [] }),
  ...changes,
})
