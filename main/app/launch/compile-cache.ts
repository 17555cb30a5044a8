import { mkdirSync } from 'node:fs'
import nodeModule from 'node:module'
import path from 'node:path'
import { IS_DEVELOPMENT } from './build.ts'
import { isRootInAnothersHome, userDataFolder } from './user-data-folder.ts'

/** Late enough not to slow down the launch. */
const FIRST_WRITE_AFTER_MS = 5000

/**
 * Caches compiled code for the next launch. Must be called before anything else is loaded. It affects only this process, because an
 * environment variable would also reach the scripts that agents run.
 */
export function enableCompileCache(environment: Record<string, string | undefined> = process.env, isDevelopment = IS_DEVELOPMENT): void {
  // The cache depends on the app's path, and an AppImage has a new one at every launch.
  if (environment.APPIMAGE || isDevelopment || isRootInAnothersHome()) return
  try {
    const folder = userDataFolder()
    // Whoever creates this folder first sets its permissions, and it will hold the person's chats.
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    nodeModule.enableCompileCache(path.join(folder, 'Compile Cache'))
    // Also write the cache while running, because a process that crashes can't write it at exit.
    setTimeout(() => nodeModule.flushCompileCache(), FIRST_WRITE_AFTER_MS).unref()
  } catch {
    // Without the cache, the app just starts more slowly.
  }
}
