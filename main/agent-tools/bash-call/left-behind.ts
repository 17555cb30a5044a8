import type { HandOff } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { currentCall, type AppGuideHandOff } from '../../base/turns/call-context.ts'

// Collects what the commands of a `bash` call leave for its end. Outside a call, these functions do nothing.

/** Notes an ask that the call raised: the turn ends with the call, and the answer wakes the session. */
export function recordRaisedAsk(askId: string): void {
  currentCall().raisedAsks?.add(askId)
}

/** Notes that the model was given an app's guide, which later calls look for in the history. */
export function recordAppGuideHandOff(handOff: AppGuideHandOff): void {
  currentCall().guideHandOffs?.push(handOff)
}

/** Whether the call has printed this guide already, as in a loop that goes on after the first request was held back. */
export const hasHandedOffGuide = (app: string, guide: string): boolean =>
  currentCall().guideHandOffs?.some((handOff) => handOff.app === app && handOff.guide === guide) ?? false

/** Notes that the call started a task or wrote to one. */
export function recordHandOff(handOff: HandOff): void {
  const { handOffs, lateHandOff } = currentCall()
  handOffs?.push(handOff)
  lateHandOff?.current?.()
}
