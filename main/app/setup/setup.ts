import {
  currentSetupStep,
  stepBefore,
  type SetupFacts,
  type SetupRecord,
  type SetupState,
  type SetupStep,
} from '@tesselwick/shared/setup.ts'
import { logger } from '../../base/logger.ts'
import { publisher } from '../../base/publisher.ts'
import { getMachineState } from '../start/machine-state.ts'
import { getWorkspaceRun } from '../workspaces/run.ts'
import { getWorkspaceState } from '../workspaces/state.ts'
import { readSetupFacts, startSetupFacts } from './setup-facts.ts'
import { answered, answeredByPlacing, finished, isEmptyRecord } from './setup-record.ts'

/** `SKIP_ONBOARDING` is for automated runs, which are given a workspace. */
const isSkipped = () => process.env.SKIP_ONBOARDING === 'true'

/** Cached, because every key press asks whether setup is shown. */
let facts: SetupFacts | undefined
let backTo: SetupStep | undefined

const factsNow = () => (facts ??= readSetupFacts({ isBrief: isSkipped() }))
const recordNow = (): SetupRecord => ({ ...getWorkspaceState().get('setup'), ...(backTo && { backTo }) })

function setupStateFrom({ facts: known, record, skip }: { facts: SetupFacts; record: SetupRecord; skip: boolean }): SetupState {
  const step = skip ? null : currentSetupStep(known, record)
  return {
    step,
    back: step && stepBefore(known, record, step),
    isNewStepOnly: step !== null && record.finishedAt !== undefined,
    facts: known,
  }
}

export const setupState = (): SetupState => setupStateFrom({ facts: factsNow(), record: recordNow(), skip: isSkipped() })
export const isSetupUp = (): boolean => setupState().step !== null

/** Reads the facts again and notifies the windows. */
export function refreshSetupFacts(): void {
  facts = undefined
  publisher.publish('setup.updated', null)
}

/** A full disk must not keep the person in setup, so an answer counts even before it is written. */
function keep({ backTo: back, ...record }: SetupRecord) {
  backTo = back
  getWorkspaceState().hold((state) => ({ ...state, setup: record }))
  publisher.publish('setup.updated', null)
}

export const answerSetup = (step: SetupStep): void => keep(answered(recordNow(), step))
export const answerSetupByPlacing = (): void => keep(answeredByPlacing(recordNow()))
export const finishSetup = (): void => keep(finished(recordNow()))

/** Welcomes people back who set up their workspace with a test build, which welcomed them as newcomers. */
export function greetTesters(): void {
  if (isSkipped()) return
  const { 'welcome-back': _before, ...others } = recordNow().answered
  keep({ ...recordNow(), answered: others })
}

/** Goes back to the step that was answered before this one. */
export function backInSetup(step: SetupStep): void {
  backTo = stepBefore(factsNow(), recordNow(), step) ?? backTo
  publisher.publish('setup.updated', null)
}

/** Keeps setup up to date from the start of the workspace. If setup is skipped, does nothing. */
export function followSetup(): () => void {
  if (isSkipped()) return () => {}
  carryMachineRecord()
  const { settle, stop } = startSetupFacts({ onChange: refreshSetupFacts })
  refreshSetupFacts()
  // If setup is finished, there is no need to check the person's accounts.
  if (isSetupUp()) void settle()
  return stop
}

/**
 * Takes over the setup record that earlier builds kept for the whole computer. The first workspace that opens gets it, unless it has its
 * own.
 */
function carryMachineRecord() {
  const run = getWorkspaceRun()
  const carried = getMachineState().get('setup')
  if (!carried || run.kind === 'unplaced' || run.workspace.pinned) return
  if (isEmptyRecord(getWorkspaceState().get('setup'))) getWorkspaceState().hold((state) => ({ ...state, setup: carried }))
  try {
    getMachineState().delete('setup')
  } catch (error) {
    logger.warn('Could not remove the earlier record of setup yet', error)
  }
}
