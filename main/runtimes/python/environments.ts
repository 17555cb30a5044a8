import path from 'node:path'
import { untilAborted } from '@tesselwick/shared/bounded-waits.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { failureFrom, type FailureRecord } from '../build-once.ts'
import { linkPythonBase } from './base/link-base.ts'
import { askForPythonBaseRefresh } from './base/refresh-base.ts'
import { ensureManagedPython, managedPythonInterpreter } from './managed-python.ts'
import { MANAGED_PYTHON_VERSION } from '../../shell/environment/python-tools-env.ts'
import { failureOf, runUvCommand } from './run-uv.ts'
import { hasUsableVenv, nearestVenv, venvPython } from '../../shell/environment/virtual-env.ts'

type ChosenPython = { interpreter: string; venv?: string }

/**
 * The interpreter that `python` runs in a folder: that of the nearest virtual environment, or else the managed one with only the standard
 * library.
 */
export async function pythonToRun(chatId: ChatId, folder: string, signal?: AbortSignal): Promise<ChosenPython | FailureRecord> {
  const venv = nearestVenv(chatId, folder)
  if (!venv) {
    const found = await untilStopped(managedPythonInterpreter(), signal)
    return typeof found === 'string' ? { interpreter: found } : found
  }
  return (await ensureVenv(chatId, venv, signal)) ?? { interpreter: venvPython(venv), venv }
}

const creations = new Map<string, Promise<FailureRecord | undefined>>()

/** Recreates an environment whose interpreter is gone, and gives it the current base packages. */
export async function ensureVenv(chatId: ChatId, venv: string, signal?: AbortSignal): Promise<FailureRecord | undefined> {
  askForPythonBaseRefresh()
  if (!hasUsableVenv(venv)) {
    let creation = creations.get(venv)
    if (!creation) {
      creation = runUvVenv(chatId, venv).finally(() => creations.delete(venv))
      creations.set(venv, creation)
    }
    const failure = await awaitVenvCreation(creation, signal)
    if (failure) return failure
  }
  await linkPythonBase(chatId, venv)
  return undefined
}

async function runUvVenv(chatId: ChatId, venv: string): Promise<FailureRecord | undefined> {
  try {
    const failure = await ensureManagedPython()
    if (failure) return failure
    const args = ['venv', '--clear', '--python', MANAGED_PYTHON_VERSION, venv]
    const made = await runUvCommand({ args, chatId, cwd: path.dirname(venv) })
    return made.exitCode === 0 ? undefined : failureOf(made)
  } catch (error) {
    return failureFrom(error)
  }
}

/** An abort ends only this wait. The environment is still created for others who wait for it. */
const awaitVenvCreation = (creation: Promise<FailureRecord | undefined>, signal?: AbortSignal): Promise<FailureRecord | undefined> =>
  untilStopped(creation, signal)

const cancelledVenvCreation: FailureRecord = { exitCode: 130, output: 'Setting up Python was cancelled.\n' }

/** Waits for work that others wait for too. An abort ends only this wait. */
export const untilStopped = <Answer>(work: Promise<Answer>, signal: AbortSignal | undefined): Promise<Answer | FailureRecord> =>
  untilAborted(work, signal, () => cancelledVenvCreation)
