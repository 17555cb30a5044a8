import { readdirSync, watch } from 'node:fs'
import path from 'node:path'
import { DeviceIdSchema } from '../ids/device-id.ts'
import { makeFolderInDataSync } from './data-folder.ts'
import { codeOf } from './own-file.ts'

type WatchOptions = { persistent?: boolean; recursive?: boolean }
type Watched = {
  devicesDir: string
  /** Whether a file directly in a device's folder should be reported. */
  isOurs: (name: string) => boolean
  onChange: () => void
  onError?: (error: unknown) => void
  /** Whether the watch keeps the process alive. */
  persistent?: boolean
  platform?: NodeJS.Platform
}

/** Watches the devices' own files in a workspace, including those of devices that appear later. Returns a function that stops watching. */
export function watchDevices({
  devicesDir,
  isOurs,
  onChange,
  onError = () => {},
  persistent = true,
  platform = process.platform,
}: Watched) {
  try {
    makeFolderInDataSync(devicesDir)
  } catch (error) {
    onError(error)
    return () => {}
  }
  if (platform === 'darwin' || platform === 'win32') {
    const counts = (name: string | undefined) => name === undefined || isDeviceFile(name, isOurs)
    return watchOne(devicesDir, { persistent, recursive: true }, (name) => counts(name) && onChange(), onError)
  }
  const devices = new Map<string, () => void>()
  const look = () => {
    const found = new Set(deviceFolders(devicesDir, onError))
    for (const [device, stop] of devices) {
      if (found.has(device)) continue
      // If the folder returns, it is a different one and needs a new watcher.
      stop()
      devices.delete(device)
    }
    for (const device of found) {
      if (devices.has(device)) continue
      const heard = (name: string | undefined) => (name === undefined || isOurs(name)) && onChange()
      devices.set(device, watchOne(path.join(devicesDir, device), { persistent }, heard, onError))
    }
  }
  const heard = () => {
    look()
    onChange()
  }
  const stopOwn = watchOne(devicesDir, { persistent }, heard, onError)
  look()
  return () => {
    stopOwn()
    for (const stop of devices.values()) stop()
    devices.clear()
  }
}

/** How often to look at a folder for which the system has no watch left. */
const LOOK_AGAIN_MS = 10_000
/** Large editors and sync services can use up the watches that an account gets on Linux. */
const NO_WATCH_LEFT = new Set(['EMFILE', 'ENFILE', 'ENOMEM', 'ENOSPC'])

/**
 * Watches a single folder. While the system has no watch left, reports from time to time that anything may have changed, and asks for one
 * again. The first other error, whether from the watcher or from `onEvent`, ends it and is passed to `onError`. Returns a function that
 * stops watching.
 */
export function watchOne(
  folder: string,
  options: WatchOptions,
  onEvent: (name: string | undefined) => void,
  onError: (error: unknown) => void,
): () => void {
  let stop = () => {}
  const tell = (name: string | undefined) => {
    try {
      onEvent(name)
    } catch (error) {
      stop()
      onError(error)
    }
  }
  const lose = (error: unknown) => {
    stop()
    if (!NO_WATCH_LEFT.has(codeOf(error) ?? '')) return onError(error)
    const looking = setTimeout(() => {
      begin()
      tell(undefined)
    }, LOOK_AGAIN_MS).unref()
    stop = () => clearTimeout(looking)
  }
  const begin = () => {
    try {
      const watcher = watch(folder, options, (_, name) => tell(name ?? undefined)).on('error', lose)
      stop = () => watcher.close()
    } catch (error) {
      lose(error)
    }
  }
  begin()
  return () => stop()
}

/** The ids of all devices that have a folder. Links don't count. */
export function deviceFolders(devicesDir: string, onError: (error: unknown) => void = () => {}): string[] {
  try {
    const entries = readdirSync(devicesDir, { withFileTypes: true })
    return entries.filter((entry) => entry.isDirectory() && DeviceIdSchema.safeParse(entry.name).success).map(({ name }) => name)
  } catch (error) {
    onError(error)
    return []
  }
}

function isDeviceFile(name: string, isOurs: (name: string) => boolean) {
  const steps = name.split(/[\\/]/)
  return steps.length === 2 && DeviceIdSchema.safeParse(steps[0]).success && isOurs(steps[1])
}
