import { mkdirSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { getWorkspaceConfig } from '../../../base/workspace-config.ts'
import { failureFrom, removeAbandoned, tryToRemoveFolder, type FailureRecord } from '../../build-once.ts'
import { withMachineLock } from '../../machine-lock.ts'
import { ensureManagedPython } from '../managed-python.ts'
import { uvProgram } from '../../../shell/environment/python-tools-env.ts'
import { apartFromCalls } from '../run-uv.ts'
import { baseRoot, isRefreshDue, readState, RETRY_AFTER_MS, writeState } from './base-record.ts'
import { SET_NAME, setNameOf, specHash } from './base-spec.ts'
import { installSet, resolveSpec } from './install-set.ts'

let isRefreshing = false
/** Set if a refresh couldn't even record its failure, as on a full disk. */
let restsUntil = 0

/** Starts a refresh of the base packages if one is due, without waiting for it. */
export function askForPythonBaseRefresh(): void {
  if (isRefreshing || Date.now() < restsUntil || !uvProgram() || !isRefreshDue(Date.now())) return
  const { captureException } = getWorkspaceConfig()
  isRefreshing = true
  void apartFromCalls(refreshWhereDue)
    // Not awaited. Whoever uses an environment later triggers it again.
    .catch((error: unknown) => {
      restsUntil = Date.now() + RETRY_AFTER_MS
      captureException?.(error)
    })
    .finally(() => (isRefreshing = false))
}

const refreshWhereDue = () =>
  withMachineLock(path.join(baseRoot(), 'refresh.lock'), async () => {
    // Another process may have done it meanwhile.
    if (isRefreshDue(Date.now())) await refreshPythonBase()
  })

/** Installs the newest base packages beside the current ones, and switches to them once all of them load. Call it only with the lock. */
export async function refreshPythonBase(): Promise<FailureRecord | undefined> {
  const now = Date.now()
  const { set: earlier } = readState()
  const made = await newestSet(now).catch(failureFrom)
  if (typeof made !== 'string') {
    writeState({ failedAt: now })
    return made
  }
  writeState({ checkedAt: now, failedAt: undefined, set: made, spec: specHash() })
  await removeAbandoned(baseRoot())
  // Keep the previous set: running programs still use it. If nothing has changed, that one isn't `earlier`, so all of them stay.
  if (made !== earlier) await removeSuperseded([made, ...(earlier ? [earlier] : [])])
  return undefined
}

async function newestSet(now: number): Promise<string | FailureRecord> {
  mkdirSync(baseRoot(), { recursive: true })
  const missing = await ensureManagedPython()
  if (missing) return missing
  const pins = await resolveSpec(now)
  if (typeof pins !== 'string') return pins
  const name = setNameOf(pins)
  return (await installSet(name, pins, now)) ?? name
}

async function removeSuperseded(kept: readonly string[]): Promise<void> {
  for (const name of await readdir(baseRoot()).catch(() => []))
    if (SET_NAME.test(name) && !kept.includes(name)) await tryToRemoveFolder(path.join(baseRoot(), name))
}
