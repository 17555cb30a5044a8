/*
 * Turns a script's request into an answer: either the list of what it may call, or the outcome of
 * one call through `dispatch`. A request is parsed before anything acts on it, and one that
 * doesn't fit gets an error as its answer. The contexts come from one maker per channel, so its
 * requests share what was read of the chat.
 */
import { z } from 'zod'
import type { CallContext, CallScope, RequestSender } from '../../shell/contracts.ts'
import { unavailableReason } from './availability.ts'
import { capabilityContexts } from './call-contexts.ts'
import type { Capability, CapabilityError } from './capability.ts'
import { dispatch } from './dispatch.ts'
import { inputJSONSchema, type InputJSONSchema } from './input-json-schema.ts'
import { CAPABILITIES } from './registry.ts'

type ScriptRequest = { kind: 'describe' } | { kind?: 'call'; capability: string; args?: unknown }
type ScriptAnswer = { capabilities: DescribedCapability[] } | { result: unknown } | { error: CapabilityError }
type DescribedCapability = { name: string; summary: string; input: InputJSONSchema; positional: string[] }

/**
 * Parsing strips undeclared keys, so `{ kind: 'call', capability: 'x' }` comes out without its
 * `kind`. That is why `'kind' in asked` below is true only for a describe request.
 */
const RequestSchema = z.union([
  z.object({ kind: z.literal('describe') }),
  z.object({ capability: z.string(), args: z.unknown().optional() }),
]) satisfies z.ZodType<ScriptRequest>

/** Answers the requests of scripts in one `bash` call. They come from the agent's own programs, so nothing in them is trusted. */
export function answerChannel(scope: CallScope, registry: readonly Capability[] = CAPABILITIES) {
  const contextFor = capabilityContexts(scope, 'script')
  return async (request: unknown, signal?: AbortSignal, from?: RequestSender): Promise<ScriptAnswer> => {
    const context = contextFor({ signal, from })
    // `data` is undefined if parsing failed.
    const asked = RequestSchema.safeParse(request).data
    if (!asked) return { error: { kind: 'failed', message: 'a request names a capability, or is of the kind "describe".' } }
    if ('kind' in asked) return { capabilities: describeCapabilities(context, registry) }
    // A call without arguments gets an empty record, since inputs are objects.
    const answer = await dispatch(asked.capability, asked.args ?? {}, context, registry)
    return answer.error ? { error: answer.error } : { result: answer.output }
  }
}

/** Lists every capability that a script of this session may call. */
function describeCapabilities({ role }: Pick<CallContext, 'role'>, registry: readonly Capability[] = CAPABILITIES): DescribedCapability[] {
  return registry.flatMap((capability) => {
    const { name, summary, surfaces } = capability
    // Uses the same check as the refusals, so that a script isn't offered what its role or this
    // computer rules out.
    if (!surfaces.script || unavailableReason(capability, role) !== undefined) return []
    return [{ name, summary, input: inputJSONSchema(capability), positional: Array.from(surfaces.script.positional ?? []) }]
  })
}
