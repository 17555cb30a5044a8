/*
 * Reads the overrides file in the user data folder and turns it into settings that can be used
 * whatever it contains. Reading and parsing are separate steps, and neither throws over a missing
 * or malformed file: the override is then off, and problems with the contents are returned for the
 * log.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'

/** Written by hand, by people whose app wouldn't start otherwise. */
export const LAUNCH_OVERRIDES_FILENAME = 'launch-overrides.json'
const HARDWARE_KEY = 'disable-hardware-acceleration'

type LaunchOverrides = {
  overrides: { disableHardwareAcceleration: boolean }
  /** Problems to write to the log. */
  problems: string[]
}

export function readLaunchOverrides(userDataPath: string): LaunchOverrides & { filePath: string } {
  const filePath = path.resolve(userDataPath, LAUNCH_OVERRIDES_FILENAME)
  let contents: string
  try {
    contents = readFileSync(filePath, 'utf8')
  } catch {
    // A read that fails, for example because there is no file, means no overrides and isn't
    // reported as a problem.
    return { filePath, ...answer(false) }
  }
  return { filePath, ...parseLaunchOverrides(contents) }
}

export function parseLaunchOverrides(contents: string): LaunchOverrides {
  let parsed: unknown
  try {
    parsed = JSON.parse(contents)
  } catch {
    return answer(false, `${LAUNCH_OVERRIDES_FILENAME} is not valid JSON`)
  }
  if (typeof parsed !== 'object' || parsed === null || Array.isArray(parsed)) {
    return answer(false, `${LAUNCH_OVERRIDES_FILENAME} is not an object`)
  }
  const value = (parsed as Record<string, unknown>)[HARDWARE_KEY]
  // A missing key counts as `false`, but the string `"true"` is reported and leaves the override
  // off.
  if (value === undefined || typeof value === 'boolean') return answer(value === true)
  return answer(false, `${HARDWARE_KEY} must be true or false`)
}

const answer = (disableHardwareAcceleration: boolean, ...problems: string[]): LaunchOverrides => ({
  overrides: { disableHardwareAcceleration },
  problems,
})
