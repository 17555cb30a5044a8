/*
 * Keeps each connection's model list on disk, in one settings store per folder. The exported cache
 * looks up the user data folder on each call and passes the call to a disk cache for that folder,
 * which opens its store on first use. A write merges one list into the stored record, so the
 * others stay.
 */
import { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { z } from 'zod'
import { logger } from '../../base/logger.ts'
import { createSettingsStore, type SettingsStore } from '../../base/settings-store.ts'
import { getWorkspaceConfig, type ModelCache } from '../../base/workspace-config.ts'

const ModelCacheSchema = z.object({ models: z.record(z.string(), z.array(AIGatewayModel.Schema)).default({}) })

/** Stores the last valid list of each connection in the user data folder, so that models are available without a network. */
export function createDiskModelCache(folder: string): ModelCache {
  let opened: SettingsStore<z.infer<typeof ModelCacheSchema>> | undefined
  const store = () =>
    (opened ??= createSettingsStore({
      folder,
      name: 'model-cache',
      schema: ModelCacheSchema,
      onUnreadable: (error) =>
        logger.error(error instanceof z.ZodError ? 'Failed to parse model cache' : 'Failed to read model cache', error),
    }))
  // Filled by successful writes, not by reads, so the first write after a start reaches the store
  // even if nothing changed.
  const lastWritten = new Map<string, string>()
  return {
    read(cacheIdentifier) {
      const models = store().get('models')
      return Object.hasOwn(models, cacheIdentifier) ? models[cacheIdentifier] : undefined
    },
    write(cacheIdentifier, models) {
      const text = JSON.stringify(models)
      if (lastWritten.get(cacheIdentifier) === text) return
      try {
        store().set('models', { ...store().get('models'), [cacheIdentifier]: JSON.parse(text) as AIGatewayModel[] })
        // Comes after the store call: if that throws, the same list is tried again next time.
        lastWritten.set(cacheIdentifier, text)
      } catch (error) {
        logger.error('Failed to write model cache', error)
      }
    },
  }
}

let current: { folder: string; cache: ModelCache } | undefined

/** This computer's cache, shared by all workspaces. */
function cache(): ModelCache {
  const folder = getWorkspaceConfig().userDataDir
  // A new folder gets a new cache, with its own store and nothing remembered as written.
  if (current?.folder !== folder) current = { folder, cache: createDiskModelCache(folder) }
  return current.cache
}

export const diskModelCache: ModelCache = {
  read: (cacheIdentifier) => cache().read(cacheIdentifier),
  write: (cacheIdentifier, models) => cache().write(cacheIdentifier, models),
}
