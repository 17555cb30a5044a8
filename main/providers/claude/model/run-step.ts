import { hash, randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { noteReportedContextLength } from '@tesselwick/ai-gateway/lib/reported-context.ts'
import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { APICallError } from 'ai'
import { z } from 'zod'
import { captureFor } from '../../../base/capture-exception.ts'
import { logger } from '../../../base/logger.ts'
import { refreshClaudeAccountStatus, restoreClaudeCode } from '../account/status.ts'
import { coldStartReason, planStep, withResumeFrames } from '../continuation/plan-step.ts'
import { requestView, type RequestView } from '../continuation/request-view.ts'
import { readResumeRecord } from '../continuation/resume-record.ts'
import { sweepOnce } from '../continuation/sweep.ts'
import { transcriptSettled } from '../continuation/transcripts.ts'
import type { ClaudeCodeSession } from '../session/claude-code-session.ts'
import { splitSystemPrompt } from '../session/content/cold-start.ts'
import { programGone } from '../session/program-gone.ts'
import type { ClaudeCodeShape } from '../session/shape.ts'
import type { CallOptions, ClaudeAccountConnection, StreamPart } from './language-model.ts'
import { keepReply, releaseSession, startOn, takeLive, tell, type Taken } from './processes.ts'
import { readReply } from './read-reply.ts'

const StepOptionsSchema = z.object({
  /** The step's session. Without one, nothing continues the conversation, as for a title or a summary. */
  sessionId: z.string().optional(),
  /** The session from whose conversation this one branches off. */
  parentSessionId: z.string().optional(),
  /** Whether this is a question outside the session's conversation, which leaves no trace there. */
  aside: z.boolean().optional(),
  builtInTools: z.array(z.string()).default([]),
  effort: z.string().optional(),
})
type StepOptions = z.infer<typeof StepOptionsSchema>

type Given = { connection: ClaudeAccountConnection; modelId: string; options: CallOptions; signal: AbortSignal }

/** Streams the reply to a step. If the program has disappeared, it is installed again first. */
export async function* runStep(given: Given): AsyncGenerator<StreamPart, void, void> {
  const { connection, signal } = given
  yield { type: 'stream-start', warnings: [] }
  try {
    if ((yield* tryStep(given)) !== 'not-started') return
    const executablePath = yield* withSignsOfLife(restoreClaudeCode(), signal)
    if ((yield* tryStep({ ...given, connection: { ...connection, executablePath } })) !== 'not-started') return
    throw programGone('Claude Code can’t be started on this computer.')
  } catch (error) {
    yield { type: 'error', error: signal.aborted ? signal.reason : error }
  }
}

const SIGN_OF_LIFE_MS = 1000

/** Waits for work during which the step must not count as silent. Empty texts show that it goes on, and nothing is written for them. */
async function* withSignsOfLife<Value>(work: Promise<Value>, signal: AbortSignal): AsyncGenerator<StreamPart, Value, void> {
  const done = work.then((value) => ({ value }))
  // The person may stop the step before the work fails.
  done.catch(() => {})
  for (let count = 0; ; count++) {
    const settled = await Promise.race([done, wait(SIGN_OF_LIFE_MS)])
    if (settled) return settled.value
    signal.throwIfAborted()
    const id = `waiting-${count}`
    yield { type: 'text-start', id }
    yield { type: 'text-end', id }
  }
}

/** Runs a step on the process that can continue its conversation, or on a new one, and streams the reply. */
async function* tryStep({ connection, modelId, options, signal }: Given): AsyncGenerator<StreamPart, 'done' | 'not-started', void> {
  const { configDir, executablePath, providerConfigId } = connection
  let session: ClaudeCodeSession | undefined
  let isFinished = false
  const end = () => session?.close()
  signal.addEventListener('abort', end, { once: true })
  try {
    const own = StepOptionsSchema.parse(options.providerOptions?.['claude-account'] ?? {})
    const { rest, systemPrompt } = splitSystemPrompt(options.prompt)
    const shape: ClaudeCodeShape = {
      executablePath,
      configDir,
      modelId,
      effort: own.effort,
      systemPrompt,
      builtInTools: own.builtInTools,
      tools: (options.tools ?? []).flatMap((tool) => {
        if (tool.type !== 'function') return []
        return [{ name: tool.name, description: tool.description, inputSchema: tool.inputSchema as Record<string, unknown> }]
      }),
    }
    const isPersistent = own.sessionId !== undefined && !own.aside
    const slot = own.sessionId === undefined ? randomUUID() : slotOf(own.sessionId, shape)
    const view = requestView(rest)

    const taken: Taken = isPersistent ? takeLive(slot, shape) : { live: undefined, isBusy: false }
    session = taken.live
    const plan = await planFor({ own, shape, slot, taken, view })
    signal.throwIfAborted()
    if (plan.type !== 'live') releaseSession(session)
    session = startOn(plan, isPersistent, slot, shape)
    await tell(session, plan, rest)
    const reply = yield* readReply(session, providerConfigId)

    if (reply.contextWindow !== undefined) {
      const params = { provider: 'claude-account', providerConfigId }
      noteReportedContextLength({ params, providerId: modelId } as Pick<AIGatewayModel, 'params' | 'providerId'>, reply.contextWindow)
    }
    if (isPersistent) await keepReply(session, { configDir, reply, seen: view.keptPrints, slot })
    isFinished = isPersistent
  } catch (error) {
    if (session?.notStarted && !signal.aborted) return 'not-started'
    // Another computer may have signed the account out.
    if (APICallError.isInstance(error) && error.statusCode === 401) {
      void refreshClaudeAccountStatus({ force: true }).catch(captureFor('ai-gateway'))
    }
    yield { type: 'error', error: signal.aborted ? signal.reason : error }
  } finally {
    signal.removeEventListener('abort', end)
    if (!isFinished) session?.close()
    releaseSession(session)
  }
  return 'done'
}

type Planning = { own: StepOptions; shape: ClaudeCodeShape; slot: string; taken: Taken; view: RequestView }

async function planFor({ own: { aside, parentSessionId, sessionId }, shape, slot, taken: { isBusy, live }, view }: Planning) {
  const { configDir } = shape
  const isOneOff = sessionId === undefined || configDir === undefined
  const changedShape = isOneOff || aside ? undefined : shapeChangeOf(sessionId, shape)
  const parentSlot = parentSessionId === undefined ? undefined : slotOf(parentSessionId, shape)
  if (!isOneOff) await sweepOnce(configDir, parentSlot === undefined ? [slot] : [slot, parentSlot])
  const read = (from: string, readFor: 'fork' | 'resume') =>
    isOneOff
      ? Promise.resolve({ missing: 'no resume record' })
      : readResumeRecord({ configDir, slot: from, readFor, settled: transcriptSettled })
  const sources = {
    live,
    readRecord: () => read(slot, 'resume'),
    readParentRecord: () => (parentSlot === undefined ? Promise.resolve(undefined) : read(parentSlot, 'fork')),
  }
  const plan = withResumeFrames(await planStep(sources, view))
  const why = plan.type === 'cold' && coldStartReason({ changedShape, isBusy, isOneOff, kept: view.kept, why: plan.why })
  if (why) logger.info(`[claude-account] session ${slot} starts over (${why.tag}): ${why.detail}`)
  return plan
}

type Digests = Record<(typeof PARTS)[number], string>
const PARTS = ['Claude Code', 'built-in tools', 'system prompt', 'tools'] as const

const lastShapes = new Map<string, Digests>()

function digestsOf({ builtInTools, configDir, executablePath, systemPrompt, tools }: ClaudeCodeShape): Digests {
  const digest = (value: unknown) => hash('sha256', JSON.stringify(value), 'hex')
  return {
    'Claude Code': digest([executablePath, configDir]),
    'built-in tools': digest(builtInTools),
    'system prompt': digest(systemPrompt),
    tools: digest(tools.map(({ description, inputSchema, name }) => [name, description, inputSchema])),
  }
}

/**
 * The key for a session's stored data. It covers the parts of the session's shape that a process can't change. Model and effort are left
 * out, since another process can continue the same transcript with different ones.
 */
const slotOf = (sessionId: string, shape: ClaudeCodeShape): string =>
  [sessionId, hash('sha256', JSON.stringify(digestsOf(shape)), 'hex').slice(0, 16)].join('/')

/** Describes which parts of a session's shape have changed since its last step. */
function shapeChangeOf(key: string, shape: ClaudeCodeShape): string | undefined {
  const before = lastShapes.get(key)
  const now = digestsOf(shape)
  lastShapes.set(key, now)
  const changed = before ? PARTS.filter((part) => before[part] !== now[part]) : []
  return changed.join(' and ') || undefined
}
