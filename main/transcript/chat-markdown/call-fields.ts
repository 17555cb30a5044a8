import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { z } from 'zod'

// The fields of a call that a written chat uses. Old records may not match the tools' current schemas, so each field is validated
// separately.

const text = z.string().optional().catch(undefined)
const number = z.number().optional().catch(undefined)
const listOf = <Item extends z.ZodType>(item: Item) => z.array(item).optional().catch(undefined)

const InputSchema = z.object({
  command: text,
  explanation: text,
  filePath: text,
  name: text,
  newString: text,
  oldString: text,
  query: text,
  reason: text,
  target: text,
  url: text,
})
const OutputSchema = z.object({
  exitCode: number,
  filePath: text,
  images: listOf(z.object({ filePath: text })),
  output: text,
  processId: text,
  results: z
    .object({ sources: listOf(z.object({ title: text, url: text })) })
    .optional()
    .catch(undefined),
  state: text,
})
export type CallInput = z.infer<typeof InputSchema>
type CallOutput = z.infer<typeof OutputSchema>

export const callInputOf = ({ input }: ToolPart): CallInput => InputSchema.safeParse(input).data ?? {}
export const callOutputOf = ({ output, state }: ToolPart): CallOutput =>
  state === 'output-available' ? (OutputSchema.safeParse(output).data ?? {}) : {}

export const toolOf = ({ type }: ToolPart): string => type.slice('tool-'.length)

/** Returns the file that a call was about, as the tool named it to the agent. */
export const fileOf = (call: ToolPart): string | undefined => callOutputOf(call).filePath ?? callInputOf(call).filePath
