import { existsSync } from 'node:fs'
import path from 'node:path'
import { readJsonRecordSync } from '@tesselwick/workspace/lib/files/json-record.ts'
import { z } from 'zod'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { writeWholeFile } from '../../../base/files/write-whole-file.ts'
import { runtimeLayout } from '../../../base/runtime-layout.ts'
import { SET_NAME, specHash } from './base-spec.ts'

// The packages that every virtual environment sees without installing them: where they lie, and what is known of them.

const RefreshRecordSchema = z.object({
  /** When a refresh last ended with a current set. */
  checkedAt: z.number().optional().catch(undefined),
  /** When one last failed; gone after the next that does not. */
  failedAt: z.number().optional().catch(undefined),
  /** The name of the current set. */
  set: z.string().regex(SET_NAME).optional().catch(undefined),
  /** What that set was resolved from. */
  spec: z.string().optional().catch(undefined),
})
type RefreshRecord = z.infer<typeof RefreshRecordSchema>

export const baseRoot = (): string => runtimeLayout(getWorkspaceConfig().runtimeDir).pythonBase
const recordFile = () => path.join(baseRoot(), 'refreshes.json')

export function readState(): RefreshRecord {
  const read = readJsonRecordSync(recordFile())
  return RefreshRecordSchema.parse(read.kind === 'read' ? read.record : {})
}

/** Only whoever holds the refresh lock writes. A field without a value is removed. */
export const writeState = (fields: RefreshRecord): void => writeWholeFile(recordFile(), JSON.stringify({ ...readState(), ...fields }))

/** The folder of the current set, if there is one yet. */
export function pythonBaseDir(): string | undefined {
  const { set } = readState()
  const folder = set && path.join(baseRoot(), set)
  return folder && existsSync(folder) ? folder : undefined
}

/** Whether the last attempt to get the base packages failed: nobody is then to wait for them. */
export const hasPythonBaseFailed = (): boolean => readState().failedAt !== undefined

const CHECK_EVERY_MS = 24 * 60 * 60 * 1000
export const RETRY_AFTER_MS = 60 * 60 * 1000

/** A time in the future comes of a clock that was put back, and holds nothing up. */
const isWithin = (span: number, time: number | undefined, now: number) => time !== undefined && time <= now && now - time < span

export function isRefreshDue(now: number): boolean {
  const { checkedAt, failedAt, spec } = readState()
  if (isWithin(RETRY_AFTER_MS, failedAt, now)) return false
  return spec !== specHash() || !pythonBaseDir() || !isWithin(CHECK_EVERY_MS, checkedAt, now)
}
