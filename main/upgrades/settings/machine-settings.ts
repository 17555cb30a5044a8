import { existsSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync, type JsonRecord } from '@tesselwick/workspace/lib/files/json-record.ts'
import { MACHINE_PREFERENCES_NAME, MACHINE_STATE_NAME } from '../../base/machine-settings-names.ts'
import { MACHINE_PREFERENCES } from '../../base/preferences.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'
import { LEGACY_PREFERENCES } from '../old-names.ts'

const MACHINE_PREFERENCE_KEYS: readonly string[] = Object.keys(MACHINE_PREFERENCES)
/** What version 1 remembered about the computer, stored among the person's choices. */
const MACHINE_STATE_KEYS_FROM_PREFERENCES: readonly string[] = ['lastLaunchedVersion', 'lastUpdateCheck', 'setup']

const HALVES = [
  { name: MACHINE_PREFERENCES_NAME, keys: MACHINE_PREFERENCE_KEYS },
  { name: MACHINE_STATE_NAME, keys: MACHINE_STATE_KEYS_FROM_PREFERENCES },
]

/**
 * Copies the computer's own settings out of the single file in which version 1 kept everything. The file stays, because workspaces read the
 * rest.
 */
export function migrateMachineSettings({ userDataDir }: { userDataDir: string }): string[] {
  const done: string[] = []
  try {
    for (const { file, kept } of missingHalves(userDataDir)) {
      writeWholeFile(file, JSON.stringify(kept, null, 2))
      done.push(`wrote ${file} from ${LEGACY_PREFERENCES}`)
    }
  } catch (error) {
    done.push(`machine settings migration stopped: ${String(error)}`)
  }
  return done
}

/**
 * Whether all settings of the computer have been copied out of that file. False if the file can't be read, because its contents are
 * unknown.
 */
export function areMachineSettingsTaken(userDataDir: string): boolean {
  try {
    return missingHalves(userDataDir).length === 0
  } catch {
    return false
  }
}

function missingHalves(userDataDir: string): { file: string; kept: JsonRecord }[] {
  const source = path.join(userDataDir, LEGACY_PREFERENCES)
  const read = readJsonRecordSync(source)
  if (read.kind === 'missing') return []
  if (read.kind === 'unreadable') throw new Error(`${source} could not be read`, { cause: read.cause })
  return HALVES.flatMap(({ keys, name }) => {
    const file = path.join(userDataDir, `${name}.json`)
    const kept = pickKeys(read.record, keys)
    return Object.keys(kept).length && !existsSync(file) ? [{ file, kept }] : []
  })
}

export const pickKeys = (record: JsonRecord, keys: readonly string[]): JsonRecord =>
  Object.fromEntries(Object.entries(record).filter(([key]) => keys.includes(key)))
