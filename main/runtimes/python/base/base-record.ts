import { existsSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { SET_NAME, specHash } from './base-spec.ts'

// The base packages, which every virtual environment can use without installing them: where they lie, and what is known about them.

const RefreshRecordSchema = z.object({
  /** When the last successful refresh ended. */
  checkedAt: z.number().optional().catch(undefined),
  /** When the last refresh failed. Removed by the next successful one. */
  failedAt: z.number().optional().catch(undefined),
  /** The name of the current set of packages. */
  set: z.string().regex(SET_NAME).optional().catch(undefined),
  /** A hash of the list from which the set was resolved. */
  spec: z.string().optional().catch(undefined),
})
type RefreshRecord = z.infer<typeof RefreshRecordSchema>

export const baseRoot = (): string => runtimeLayout(getWorkspaceConfig().runtimeDir).pythonBase
const recordFile = () => path.join(baseRoot(), 'refreshes.json')

export function readState(): RefreshRecord {
  const read = readJsonRecordSync(recordFile())
  return RefreshRecordSchema.parse(read.kind === 'read' ? read.record : {})
}

/** Call it only while holding the refresh lock. Removes fields without a value. */
export const writeState = (fields: RefreshRecord): void => writeWholeFile(recordFile(), JSON.stringify({ ...readState(), ...fields }))

/** The folder of the current set; undefined if there is none yet. */
export function pythonBaseDir(): string | undefined {
  const { set } = readState()
  const folder = set && path.join(baseRoot(), set)
  return folder && existsSync(folder) ? folder : undefined
}

/** Whether the last attempt to install the base packages failed. Nobody should wait for them then. */
export const hasPythonBaseFailed = (): boolean => readState().failedAt !== undefined

const CHECK_EVERY_MS = 24 * 60 * 60 * 1000
export const RETRY_AFTER_MS = 60 * 60 * 1000

/** A time in the future means that the clock was set back, and is ignored. */
const isWithin = (span: number, time: number | undefined, now: number) => time !== undefined && time <= now && now - time < span

export function isRefreshDue(now: number): boolean {
  const { checkedAt, failedAt, spec } = readState()
  if (isWithin(RETRY_AFTER_MS, failedAt, now)) return false
  return spec !== specHash() || !pythonBaseDir() || !isWithin(CHECK_EVERY_MS, checkedAt, now)
}
