import { mkdirSync } from 'node:fs'
import nodeModule from 'node:module'
import path from 'node:path'
import { IS_DEVELOPMENT } from './build.ts'
import { isRootInAnothersHome, userDataFolder } from './user-data-folder.ts'

/** Well after the start, which writing would slow down. */
const FIRST_WRITE_AFTER_MS = 5000

/**
 * Keeps compiled code for the next launch. The entry calls it before it loads anything else. It holds
 * for this process alone: an environment variable would reach the scripts that agents run.
 */
export function enableCompileCache(environment: Record<string, string | undefined> = process.env, isDevelopment = IS_DEVELOPMENT): void {
  // An AppImage lies at a new path on every launch, and the cache goes by path.
  if (environment.APPIMAGE || isDevelopment || isRootInAnothersHome()) return
  try {
    const folder = userDataFolder()
    // The first to make it decides who may read it, and chats will lie in it.
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    nodeModule.enableCompileCache(path.join(folder, 'Compile Cache'))
    // What ends badly writes nothing at its exit, so the cache is also written on the way.
    setTimeout(() => nodeModule.flushCompileCache(), FIRST_WRITE_AFTER_MS).unref()
  } catch {
    // Without the cache the app only starts more slowly.
  }
}
