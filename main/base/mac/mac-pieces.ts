import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { logger } from '../logger.ts'

/**
 * The app's native code for macOS. It runs in this process because macOS grants permissions to the process that asks. Each function returns
 * JSON.
 */
export type NativeModule = {
  /** Whether the app may control another one. With "request", the person is asked if they haven't been before. */
  automationStatus(bundleId: string, request: 'request' | ''): Answer
  renameExclusive(from: string, to: string): Answer
  notificationStatus(): Answer
  requestNotifications(): Answer
  finderEntries(folder: string): Answer
  /** The width is in pixels, as decimal text. */
  fileIcon(path: string, width: string): Answer
}
type Answer = string | Promise<string>

/** Both files are next to the bundled main process if the build includes them, or next to this file in development. */
const pieceAt = (name: string): string | undefined => {
  const at = path.join(import.meta.dirname, name)
  return process.platform === 'darwin' && existsSync(at) ? at : undefined
}

function loadModule(): NativeModule | undefined {
  const at = pieceAt('tesselwick-mac.node')
  if (at === undefined) return undefined
  try {
    return createRequire(import.meta.url)(at) as NativeModule
  } catch (error) {
    logger.warn('The native module could not be loaded; the app goes on without it', error)
    return undefined
  }
}

/** Undefined on other systems, and in builds without it. */
export const nativeModule: NativeModule | undefined = loadModule()
/** The program that reads and writes Calendar, Reminders and Contacts. Undefined in the same cases. */
export const macHelperBinPath: string | undefined = pieceAt('tesselwick-mac-helper')
