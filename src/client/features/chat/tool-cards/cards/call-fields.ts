import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { TOOL_SCHEMAS, type ToolInput, type ToolOutput } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'

type ToolName = keyof typeof TOOL_SCHEMAS

const partialInputs = new Map<ToolName, { safeParse: (value: unknown) => { data?: unknown } }>()

/** The part of a call's input that has arrived. If any field has the wrong type, returns none of them. */
export function toolInputOf<Name extends ToolName>(name: Name, { input }: Pick<ToolPart, 'input'>): Partial<ToolInput<Name>> {
  let schema = partialInputs.get(name)
  if (!schema) partialInputs.set(name, (schema = TOOL_SCHEMAS[name].input.partial()))
  return (schema.safeParse(input).data ?? {}) as Partial<ToolInput<Name>>
}

/** The output of a call. Undefined until there is one, or if this build can't read it. */
export function toolOutputOf<Name extends ToolName>(name: Name, { output, state }: ToolPart): ToolOutput<Name> | undefined {
  if (state !== 'output-available') return undefined
  return TOOL_SCHEMAS[name].output.safeParse(output).data as ToolOutput<Name> | undefined
}
