import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import { fail } from '@tesselwick/shared/result.ts'
import type { ToolContract, ToolModelOutput, ToolResult } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import { BaseInputSchema, type ToolLabels } from '@tesselwick/workspace/lib/agent-tools/tools/labels.ts'
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { JSONSchema7, JSONValue, Schema, Tool } from 'ai'
import { z } from 'zod'
import { noteRoleRefusal, refusedForRole, callerRole, unavailableReason } from '../capabilities/availability.ts'
import type { Capability, ToolSurface } from '../capabilities/capability.ts'
import { issuesText } from '../capabilities/issue-text.ts'

/** A tool of the model. The agent's run calls `execute` itself, so the definitions for the model client have none. */
export type ModelTool = ToolContract & {
  name: ToolName
  capability: Capability
  description: ToolSurface<z.ZodObject, unknown>['description']
  /** The labels that every call has, then the capability's own fields. The model writes them in this order. */
  inputSchema: z.ZodObject
  outputSchema: z.ZodType
  /** The definition for a request to the model. */
  aiSDKTool: (chatId: ChatId, model: AIGatewayModel) => Promise<Tool>
  /** The definition for turning stored calls back into model messages. */
  staticAISDKTool: () => Tool
}

/** Creates the tool of a capability. It throws on programming mistakes, which show as soon as the tool is imported. */
export function modelTool<Input extends z.ZodObject, Output>(capability: Capability<Input, Output>): ModelTool {
  const surface = capability.surfaces.tool
  if (!surface) throw new Error(`${capability.name} has no tool surface.`)
  if (capability.gate) throw new Error(`${capability.name} has a gate, which a tool cannot run.`)
  type Given = z.output<Input> & ToolLabels
  const inputSchema = withLabels(capability.input)
  const toModelOutput: ModelTool['toModelOutput'] = ({ input, output, toolCallId }) =>
    surface.toModelOutput({ input: input as Given, output: output as Output, toolCallId })
  const definition = (description: string, schema: Tool['inputSchema']): Tool => ({
    description,
    inputSchema: schema,
    outputSchema: surface.output,
    toModelOutput: (call) => forClient(guarded(toModelOutput, call)),
  })

  return {
    name: surface.name,
    capability,
    description: surface.description,
    inputSchema,
    outputSchema: surface.output,
    readOnly: surface.readOnly,
    timeoutMs: ({ input }) => surface.timeoutMs({ input: input as Given }),
    execute(call) {
      const role = callerRole(call.chatId, call.sessionId)
      const refusal = unavailableReason(capability, role)
      if (refusal !== undefined) {
        if (refusedForRole(capability, role)) noteRoleRefusal(call.sessionId, surface.name)
        return Promise.resolve(fail(new Error(refusal)))
      }
      const input = readInput(inputSchema, call.input)
      if (!input.success) return Promise.resolve(fail(new Error(issuesText(input.error.issues))))
      return surface.execute({ ...call, input: input.data as Given })
    },
    toModelOutput,
    async aiSDKTool(chatId, model) {
      const { description } = surface
      return definition(
        typeof description === 'string' ? description : await description(chatId, model),
        await toolInputSchemaForLLM(inputSchema),
      )
    },
    staticAISDKTool: () => definition('', inputSchema),
  }
}

/** Returns the last result of `execute`, for callers that don't show an output as it grows. */
export async function lastResult(running: ReturnType<ModelTool['execute']>): Promise<ToolResult | undefined> {
  if (!(Symbol.asyncIterator in running)) return running
  let last: ToolResult | undefined
  for await (const result of running) last = result
  return last
}

function withLabels(input: z.ZodObject): z.ZodObject {
  const labelled = z.object({ ...BaseInputSchema.shape, ...input.shape })
  return input.def.catchall ? labelled.catchall(input.def.catchall) : labelled
}

/** Returns the input schema as the model sees it. The model's input is then validated against the original schema. */
async function toolInputSchemaForLLM(schema: z.ZodObject): Promise<Schema> {
  const { jsonSchema } = await import('ai')
  return jsonSchema(
    () => forceLabelsRequired(z.toJSONSchema(schema, { io: 'input', target: 'draft-7', unrepresentable: 'any' }) as JSONSchema7),
    {
      validate: (value) => {
        const parsed = readInput(schema, value)
        return parsed.success ? { success: true, value: parsed.data } : { success: false, error: parsed.error }
      },
    },
  )
}

function readInput(schema: z.ZodObject, given: unknown) {
  const parsed = schema.safeParse(given)
  if (parsed.success || typeof given !== 'object' || given === null) return parsed
  // Some models write null for every field that they mean to leave out.
  const without = schema.safeParse(Object.fromEntries(Object.entries(given).filter(([, value]) => value !== null)))
  return without.success ? without : parsed
}

const LABELS = Object.keys(BaseInputSchema.shape)

/** Marks the labels as required. Models rarely write optional fields, and the person reads the labels. */
export function forceLabelsRequired(schema: JSONSchema7): JSONSchema7 {
  const { properties, required = [] } = schema
  if (!properties) return schema
  const missing = LABELS.filter((label) => label in properties && !required.includes(label))
  return { ...schema, required: [...missing, ...required] }
}

type Finished = Parameters<ModelTool['toModelOutput']>[0]

/** A stored output may come from another build of the app. If it can't be described, the model gets it as it is. */
function guarded(toModelOutput: ModelTool['toModelOutput'], call: Finished): ToolModelOutput {
  try {
    const told: ToolModelOutput | undefined = toModelOutput(call)
    if (told?.value !== undefined) return told
  } catch {
    // Also used when there is nothing to say about the output.
  }
  return typeof call.output === 'string' ? { type: 'text', value: call.output } : { type: 'json', value: call.output }
}

function forClient(output: ToolModelOutput): Awaited<ReturnType<NonNullable<Tool['toModelOutput']>>> {
  if (output.type === 'json') return { type: 'json', value: (output.value ?? null) as JSONValue }
  if (output.type !== 'content') return output
  return {
    type: 'content',
    value: output.value.map((part) => (part.type === 'file' ? { ...part, data: { type: 'data', data: part.data } } : part)),
  }
}
