/*
 * Builds one failed assistant message for each listed failure and draws it with the chat's own
 * MessageError. Sample errors pass through failedReply into messages, which the tab keeps in
 * state. Two contexts supply the actions and services that the error cards expect, here with
 * handlers that do nothing, so the buttons can be pressed without effect.
 */
import { StoreId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { MessageError as Failure } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { TranscriptMessage } from '@tesselwick/workspace/lib/transcript/transcript-message.ts'
import { useState } from 'react'
import { ErrorServicesContext, type ErrorServices } from '../../../../features/chat/transcript/errors/error-services.ts'
import { MessageError } from '../../../../features/chat/transcript/errors/message-error.tsx'
import { TranscriptActionsContext, type TranscriptActions } from '../../../../features/chat/transcript/turn/actions-context.ts'
import { DebugState } from '../../debug-state.tsx'
import { Lead } from '../../lead.tsx'
import { failureStates, type FailureId } from './chat-cards-states.ts'

type Failed = { error: Failure; provider?: string }

/**
 * The message goes in twice, once as the error's own text and once inside a JSON body under
 * error.message, so both places agree.
 */
const refused = (classification: string, statusCode: number, message: string): Failure => ({
  classification,
  kind: 'api-call',
  message,
  responseBody: JSON.stringify({ error: { message } }),
  statusCode,
  url: 'https://api.example.org/v1/messages',
})
/**
 * The Record type requires an entry for every FailureId. A provider is named just where the sample
 * has one; 'rate-limit', for example, has none.
 */
const FAILURES: Readonly<Record<FailureId, Failed>> = {
  'rate-limit': { error: refused('rate-limit', 429, 'Too many requests in one minute') },
  'usage-limit': { error: refused('usage-limit', 429, 'Your usage resets at 18:00'), provider: 'grok-account' },
  'signed-out': { error: refused('auth', 401, 'The session has ended'), provider: 'claude-account' },
  'key-refused': { error: refused('auth', 401, 'Invalid API key'), provider: 'openai' },
  unreachable: { error: { kind: 'api-call', message: 'fetch failed' }, provider: 'anthropic' },
  declined: { error: refused('content-policy', 400, 'The request was flagged') },
  'timed-out': { error: { kind: 'aborted', message: 'The request timed out', reason: 'timeout' } },
  'disk-full': { error: { kind: 'disk-full', message: 'ENOSPC: no space left on device' } },
  'unknown-failure': { error: { kind: 'unknown', message: "Cannot read properties of undefined (reading 'text')" } },
}

const nothing = () => {}
/**
 * Kept outside the component, so the context value keeps its identity and consumers do not render
 * again because of it.
 */
const ACTIONS: TranscriptActions = {
  isRunning: false,
  onChooseModel: nothing,
  onModelChange: nothing,
  onRetry: nothing,
  onRunAgain: nothing,
}
const SERVICES: ErrorServices = {
  logIn: nothing,
  openProviderSettings: nothing,
  // Returns a label with its action, unlike its neighbours, which act directly.
  signInAgain: () => ({ label: 'Sign in again', run: nothing }),
}

/**
 * Without a provider, the spread adds nothing, so providerAsked is absent instead of present with
 * the value undefined. The parts are empty because the reply failed before any content.
 */
const failedReply = ({ error, provider }: Failed): TranscriptMessage => ({
  id: StoreId.newMessageId(),
  metadata: {
    createdAt: new Date(),
    error,
    finishedAt: new Date(),
    sessionId: StoreId.newSessionId(),
    ...(provider !== undefined && { providerAsked: provider }),
  },
  parts: [],
  role: 'assistant',
})

export function FailuresTab() {
  // The initializer runs on mount, so message ids and times stay the same across renders. Building
  // them in the render body would give each message a new id every time.
  const [replies] = useState(() => failureStates.map(({ id, label }) => ({ id, label, message: failedReply(FAILURES[id]) })))
  return (
    <TranscriptActionsContext value={ACTIONS}>
      <ErrorServicesContext value={SERVICES}>
        <Lead>What stands in a chat in place of a reply that failed, with the ways out that help.</Lead>
        {replies.map(({ id, label, message }) => (
          <DebugState className="grid max-w-(--transcript-column) gap-2" id={id} key={id}>
            <h2 className="font-semibold">{label}</h2>
            <MessageError message={message} />
          </DebugState>
        ))}
      </ErrorServicesContext>
    </TranscriptActionsContext>
  )
}
