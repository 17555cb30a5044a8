/*
 * Turns the sample inputs and outputs into stored tool calls and shows them as open rows of a
 * chat. For each sample, callIn builds a part and the step derived from it; Calls files the part
 * in a shared map under the step's id, and the StepRead service looks it up there when a row asks.
 * The map must therefore be filled before the rows render. The other services are fixed answers
 * that match ids and slugs in the samples.
 */
import { StoreId, type SessionId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ReasoningPart, ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { toolStep } from '@tesselwick/workspace/lib/transcript/step-part.ts'
import type { TurnStep } from '@tesselwick/workspace/lib/transcript/turns/turn.ts'
import { useState } from 'react'
import { RowThread, StepRow } from '../../../../features/chat/transcript/activity-row/index.ts'
import type { TranscriptServices } from '../../../../common/chats/contexts.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import { toolPart, type CallPhase } from '../../-scenarios/playback.ts'
import { SAMPLES, type Sample } from './samples.ts'
import type { CallState } from './tool-calls-states.ts'

/**
 * Calls appear to have begun 14 seconds before they were built.
 */
const BEGAN_AGO_MS = 14_000
const sessionId: SessionId = StoreId.newSessionId()

/**
 * Three states share the finished phase. What separates them is ERRORS: failed and stopped have an
 * entry there, done has none.
 */
const PHASES: Readonly<Record<CallState, CallPhase>> = {
  streaming: 'streaming',
  running: 'running',
  done: 'finished',
  failed: 'finished',
  stopped: 'finished',
}
const ERRORS: Partial<Record<CallState, string>> = {
  failed: "Error: EACCES: permission denied, open '/etc/shadow'",
  stopped: 'This action was stopped by you.',
}

/** Cuts the last text in the input in half, as if the model were still writing it. */
function halfOf(input: Sample['input']): Sample['input'] {
  // An input without fields gives no entry, hence the empty fallback. For "Sheet music", 11
  // characters, slice cuts 5.5 down to 5 and leaves "Sheet". If the last value is not a string,
  // the input comes back unchanged, even when an earlier field holds text.
  const [field, value] = Object.entries(input).at(-1) ?? []
  return field !== undefined && typeof value === 'string' ? { ...input, [field]: value.slice(0, value.length / 2) } : input
}

/** A stored call in one of its states, with the step that readers of the chat get. */
export function callIn(state: CallState, tool: ToolName, { input, output }: Sample): { part: ToolPart; step: TurnStep } {
  const id = StoreId.newPartId()
  const began = new Date(Date.now() - BEGAN_AGO_MS)
  const error = ERRORS[state]
  // The call gets either an output or an error, not both. Streaming and running calls are handed
  // their output too; the phase tells toolPart how far the call has come. One id serves as both
  // the part's id and the tool call's.
  const part = toolPart(
    { type: `tool-${tool}`, input, streamed: halfOf(input), ...(error === undefined ? { output } : { error }) },
    { metadata: { createdAt: began, id, messageId: StoreId.newMessageId(), sessionId }, toolCallId: id },
    PHASES[state],
    began,
  )
  return { part, step: toolStep(part, [part]) }
}

/** The parts from which steps are read. */
export const parts = new Map<string, ToolPart | ReasoningPart>()

/** What the cards know about the window around the chat. */
export const SAMPLE_SERVICES: TranscriptServices = {
  // Passes on undefined for a step whose part was not filed. The process listed next has the id
  // that the backgrounded bash sample gives as its processId.
  StepRead: ({ children, step }) => children(parts.get(step.metadata.id)),
  runningProcesses: [{ id: 'preview', startedAt: Date.now() - 64_000 }],
  // Reports the login as done at once, without opening anything.
  openLogin: (onDone) => onDone(),
  openPermissions() {},
  ConnectApp: ({ slug }) => <Button size="sm">Sign in to {slug}</Button>,
  // Skipping does nothing. The apps that follow have the four slugs of the first connect_app
  // sample; calendar and shop both need a sign-in, but only shop is among those waiting for one.
  skipApp() {},
  apps: [
    { slug: 'calendar', status: 'needs-sign-in' },
    { slug: 'drive', status: 'connected', connection: { account: 'maren@example.org' } },
    { slug: 'notes', status: 'failed', connection: { ended: 'refused' } },
    { slug: 'shop', status: 'needs-sign-in' },
  ],
  signInsWaiting: new Set(['shop']),
}

/** The samples of some tools in one state, as open rows of a chat. */
export function Calls({ state, tools }: { state: CallState; tools: readonly ToolName[] }) {
  // Built once per mount, because callIn makes new ids each time: building on every render would
  // change the rows' keys and mount them anew. It also means that a mounted list keeps the state
  // and tools it was first given.
  const [steps] = useState(() =>
    tools.flatMap((tool) =>
      SAMPLES[tool].map((sample) => {
        const { part, step } = callIn(state, tool, sample)
        // Filed during the first render, before the rows below are rendered and look for it.
        parts.set(step.metadata.id, part)
        return step
      }),
    ),
  )
  return (
    <RowThread>
      {steps.map((step, index) => (
        <StepRow chatId="chat" goesOn={index < steps.length - 1} key={step.metadata.id} opensByItself step={step} />
      ))}
    </RowThread>
  )
}
