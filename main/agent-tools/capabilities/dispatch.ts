import { messageOf } from '@tesselwick/shared/message-of.ts'
import { camelCase, snakeCase } from 'change-case'
import type { CallContext } from '../../shell/contracts.ts'
import { hasHandedOffGuide, recordAppGuideHandOff, recordRaisedAsk } from '../bash-call/left-behind.ts'
import { recordAppCall } from '../bash-call/step-facts.ts'
import { noteRoleRefusal, refusedForRole, unavailableReason } from './availability.ts'
import { type Capability, type CapabilityError, CapabilityFailure, CommandFailure, type GateAnswer, type Guide } from './capability.ts'
import { issuesText } from './issue-text.ts'
import { CAPABILITIES } from './registry.ts'

type DispatchAnswer = { error: CapabilityError } | { error?: never; capability: Capability; input: unknown; output: unknown }

const STOPPED: CapabilityError = { kind: 'stopped', message: 'The call was stopped.' }

/** Runs a capability for the shell's program or for a script. Never throws: failures are part of the answer. */
export async function dispatch(
  name: string,
  args: unknown,
  context: CallContext,
  registry: readonly Capability[] = CAPABILITIES,
): Promise<DispatchAnswer> {
  if (context.signal?.aborted) return { error: STOPPED }
  const capability = registry.find((one) => one.name === name)
  if (!capability?.run || !capability.surfaces[context.surface])
    return { error: { kind: 'failed', message: `there is no capability "${name}".` } }

  const refusal = unavailableReason(capability, context.role)
  if (refusal !== undefined) {
    const { cli } = capability.surfaces
    if (refusedForRole(capability, context.role))
      noteRoleRefusal(context.sessionId, cli ? `tesselwick ${cli.words.join(' ')}` : capability.name)
    return { error: { kind: 'refused', message: refusal } }
  }
  const parsed = capability.input.safeParse(declaredKeys(capability, args))
  if (!parsed.success) return { error: { kind: 'failed', message: issuesText(parsed.error.issues) } }

  try {
    const gate = (await capability.gate?.(parsed.data, context)) ?? { kind: 'allowed' }
    if (gate.kind !== 'allowed') return { error: gateError(gate, context) }
    // The call may have been stopped while the gate was asked.
    if (isStopped(context)) return { error: STOPPED }
    return { capability, input: parsed.data, output: await runTimed(capability, parsed.data, context) }
  } catch (error) {
    return { error: errorOf(error) }
  } finally {
    await context.release?.()
  }
}

const isStopped = ({ signal }: CallContext) => signal?.aborted === true

/** Runs the capability. Calls to connected apps are timed and shown beside the `bash` call that made them. */
async function runTimed(capability: Capability, input: Record<string, unknown>, context: CallContext): Promise<unknown> {
  const { partId } = context.asker
  const reached = partId && capability.appCall?.(input)
  if (!reached) return capability.run?.(input, context)
  const began = performance.now()
  const record = (failed: boolean) => recordAppCall(partId, { ...reached, failed, ms: Math.round(performance.now() - began) })
  try {
    const output = await capability.run?.(input, context)
    record(false)
    return output
  } catch (error) {
    record(true)
    throw error
  }
}

function errorOf(error: unknown): CapabilityError {
  const message = messageOf(error)
  if (error instanceof CommandFailure) return { kind: 'failed', message, command: error.command }
  if (!(error instanceof CapabilityFailure)) return { kind: 'failed', message }
  if (error.askId !== undefined) recordRaisedAsk(error.askId)
  return { kind: error.kind, message }
}

function gateError(gate: Exclude<GateAnswer, { kind: 'allowed' }>, { surface }: Pick<CallContext, 'surface'>): CapabilityError {
  switch (gate.kind) {
    case 'ask':
      return { kind: 'ask', message: gate.message, ask: gate.ask }
    case 'card':
      recordRaisedAsk(gate.askId)
      return { kind: 'card', message: gate.message }
    case 'refused':
      return { kind: 'refused', message: gate.message }
    case 'read-first': {
      if (gate.guides.every(({ app, guide }) => hasHandedOffGuide(app, guide)))
        return { kind: 'read-first', message: `${WORDS[surface].lead} ${namesOf(gate.guides)}, ${PRINTED}\n` }
      const message = guidesMessage(gate.guides, surface)
      for (const guide of gate.guides) recordAppGuideHandOff({ ...guide, message })
      return { kind: 'read-first', message }
    }
  }
}

/** Maps argument names to those that the capability declares, because scripts write them in the style of their language. */
function declaredKeys({ input }: Pick<Capability, 'input'>, args: unknown): unknown {
  if (typeof args !== 'object' || args === null || Array.isArray(args)) return args
  const isDeclared = (key: string) => Object.hasOwn(input.shape, key)
  return Object.fromEntries(
    Object.entries(args).map(([key, value]) => [[key, snakeCase(key), camelCase(key)].find(isDeclared) ?? key, value]),
  )
}

const RULE =
  'A guide counts as read only where its output is shown: this one, or `tesselwick app guide <slug>` printed whole. One sent to /dev/null or cut with head does not count, and the next request stops here again.'
const PRINTED = 'what this command has printed already. If it is not shown, `tesselwick app guide <slug>` prints it.'
const WORDS = {
  cli: { lead: 'Not sent (exit 3): before the first request to', next: 'repeat the request' },
  script: { lead: 'Not sent: before the first request to', next: 'run the script again' },
}

const namesOf = (guides: readonly Guide[]) => new Intl.ListFormat('en', { type: 'conjunction' }).format(guides.map(({ app }) => `"${app}"`))

/** Returns the guides that the model has to read before its request is sent, and tells it what to do next. */
export function guidesMessage(guides: readonly Guide[], surface: CallContext['surface']): string {
  const { lead, next } = WORDS[surface]
  const names = namesOf(guides)
  const [first] = guides
  if (guides.length === 1 && first) return `${lead} ${names}, its guide. Read it, then ${next}. ${RULE}\n\n${first.guide.trimEnd()}\n`
  const blocks = guides.map(({ app, guide }) => `--- the guide to "${app}" ---\n\n${guide.trimEnd()}\n`)
  return `${lead} ${names}, the connected API apps whose guides are not read yet. Read them, then ${next}. ${RULE}\n\n${blocks.join('\n')}`
}
