import type { HandOff } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { currentCall, type AppGuideHandOff } from '../../base/turns/call-context.ts'

// What the commands of a `bash` call leave for its end. Outside every call there is nobody to tell.

/** The call raised this ask: the turn ends with it, and the answer wakes the session. */
export function recordRaisedAsk(askId: string): void {
  currentCall().raisedAsks?.add(askId)
}

/** The model was given an app's guide, which later calls look for in the history. */
export function recordAppGuideHandOff(handOff: AppGuideHandOff): void {
  currentCall().guideHandOffs?.push(handOff)
}

/** The call started a task or wrote to one. */
export function recordHandOff(handOff: HandOff): void {
  const { handOffs, lateHandOff } = currentCall()
  handOffs?.push(handOff)
  lateHandOff?.current?.()
}
