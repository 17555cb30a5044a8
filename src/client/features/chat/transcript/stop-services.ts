/*
 * Forwards a transcript's stop requests over RPC and returns each call's result to the caller.
 */
import { rpcClient } from '../../../common/base/rpc/client.ts'
import type { TranscriptServices } from '../../../common/chats/contexts.ts'

const { stop, stopAll } = rpcClient.workspace.chats.backgroundProcesses

/** Stops what a chat's agent left running. */
export const stopServices = {
  // The cast only changes the type: `input` isn't checked here.
  stopProcess: (input) => stop.call(input as Parameters<typeof stop.call>[0]),
  stopAllProcesses: (input) => stopAll.call(input as Parameters<typeof stopAll.call>[0]),
} satisfies TranscriptServices
