import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { logger } from '../logger.ts'

/**
 * The app's own native code for a Mac, in this very process: macOS judges what it may do by the process that asks. Each function
 * answers a JSON text.
 */
export type NativeModule = {
  /** Whether the app may control another one. With "request", the person is asked if they never were. */
  automationStatus(bundleId: string, request: 'request' | ''): Answer
  renameExclusive(from: string, to: string): Answer
  notificationStatus(): Answer
  requestNotifications(): Answer
  finderEntries(folder: string): Answer
  /** The width is in pixels, as a decimal text. */
  fileIcon(path: string, width: string): Answer
}
type Answer = string | Promise<string>

/** Both pieces lie beside the bundled main process, in builds that carry them; in development, beside this file. */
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

/** Nothing off macOS, and in a build without it. */
export const nativeModule: NativeModule | undefined = loadModule()
/** The program that reads and writes the data of Calendar, Reminders and Contacts; absent in the same cases. */
export const macHelperBinPath: string | undefined = pieceAt('tesselwick-mac-helper')
