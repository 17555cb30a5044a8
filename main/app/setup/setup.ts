import {
  currentSetupStep,
  stepBefore,
  type SetupFacts,
  type SetupRecord,
  type SetupState,
  type SetupStep,
} from '@tesselwick/shared/setup.ts'
import { publisher } from '../../base/publisher.ts'
import { getMachineState } from '../start/machine-state.ts'
import { getWorkspaceRun } from '../workspaces/run.ts'
import { getWorkspaceState } from '../workspaces/state.ts'
import { readSetupFacts, startSetupFacts } from './setup-facts.ts'
import { answered, answeredByPlacing, finished, isEmptyRecord } from './setup-record.ts'

/** `SKIP_ONBOARDING` is for runs that nobody watches. They have a workspace named for them. */
const isSkipped = () => process.env.SKIP_ONBOARDING === 'true'

/** Read on the first ask: whether setup is up is asked at every key press. */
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

/** Reads the facts anew and tells the windows. */
export function refreshSetupFacts(): void {
  facts = undefined
  publisher.publish('setup.updated', null)
}

function keep({ backTo: back, ...record }: SetupRecord) {
  backTo = back
  getWorkspaceState().set('setup', record)
  publisher.publish('setup.updated', null)
}

export const answerSetup = (step: SetupStep): void => keep(answered(recordNow(), step))
export const answerSetupByPlacing = (): void => keep(answeredByPlacing(recordNow()))
export const finishSetup = (): void => keep(finished(recordNow()))

/** Whoever set their workspace up with a test build was greeted as somebody new then. */
export function greetTesters(): void {
  if (isSkipped()) return
  const { 'welcome-back': _before, ...others } = recordNow().answered
  keep({ ...recordNow(), answered: others })
}

/** Goes back from a step to the one answered before it. */
export function backInSetup(step: SetupStep): void {
  backTo = stepBefore(factsNow(), recordNow(), step) ?? backTo
  publisher.publish('setup.updated', null)
}

/** Has setup follow what it is decided on, from the start of the workspace on. A run that skips it asks nobody and writes nothing. */
export function followSetup(): () => void {
  if (isSkipped()) return () => {}
  carryMachineRecord()
  const { settle, stop } = startSetupFacts({ onChange: refreshSetupFacts })
  refreshSetupFacts()
  // Of somebody who is done with setup, nobody is asked about their plans.
  if (isSetupUp()) void settle()
  return stop
}

/** Earlier builds kept one record for the whole computer. The first workspace that opens takes it over, unless it has one. */
function carryMachineRecord() {
  const run = getWorkspaceRun()
  const carried = getMachineState().get('setup')
  if (!carried || run.kind === 'unplaced' || run.workspace.pinned) return
  if (isEmptyRecord(getWorkspaceState().get('setup'))) getWorkspaceState().set('setup', carried)
  getMachineState().delete('setup')
}
