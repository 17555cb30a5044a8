import { z } from 'zod'
import { ToolRefusal } from '../refusals.ts'

/** One thing that the agent can do in a Mac app. */
export type MacAppTool = {
  name: string
  description: string
  /** Strict, so that a misspelled field causes an error that names it. */
  input: z.ZodObject
  output: z.ZodObject
  readOnly: boolean
  /** The fields that name files. The server's caller must check that the chat may read them. */
  files: readonly string[]
  args: readonly { name: string; optional: boolean }[]
  /** Throws a `ToolRefusal` or `MacosRefused` on failure. */
  call(args: unknown, context: ToolContext): Promise<ToolAnswer>
}
export type ToolAnswer = { structured: Record<string, unknown>; text: string }

export type ToolContext = { app: { name: string }; backend: Backend; signal: AbortSignal }

/** What reaches the Mac's apps. Each call runs one program, which ends with the signal. */
export type Backend = {
  /** Runs the app's helper program. Absent in a build without it. */
  helper?: (words: readonly string[], signal: AbortSignal) => Promise<ProgramAnswer>
  /** Runs an AppleScript with the values as its arguments. */
  script: (script: string, values: readonly string[], signal: AbortSignal) => Promise<ProgramAnswer>
}
/** The code is `null` if the program never ran or was killed. */
export type ProgramAnswer = { code: number | null; stdout: string; stderr: string }

type Fields = Record<string, z.ZodType>
type ToolSpecification<Input extends Fields, Output extends Fields> = {
  name: string
  description: string
  input: Input
  output: Output
  readOnly: boolean
  files?: readonly (keyof Input & string)[]
  /** If there is no text, the agent reads the structured answer. */
  run: (values: z.output<z.ZodObject<Input>>, context: ToolContext) => Promise<{ structured: z.output<z.ZodObject<Output>>; text?: string }>
}

export function defineTool<Input extends Fields, Output extends Fields>({
  description,
  files = [],
  input,
  name,
  output,
  readOnly,
  run,
}: ToolSpecification<Input, Output>): MacAppTool {
  const inputSchema = z.strictObject(input)
  return {
    name,
    description,
    input: inputSchema,
    output: z.object(output),
    readOnly,
    files,
    args: Object.entries(input).map(([field, schema]) => ({ name: field, optional: schema.safeParse(undefined).success })),
    async call(args, context) {
      const parsed = inputSchema.safeParse(args)
      if (!parsed.success) throw new ToolRefusal(parsed.error.issues.map(wordsOf).join('; '))
      const { structured, text = JSON.stringify(structured, undefined, 2) } = await run(parsed.data, context)
      return { structured, text }
    },
  }
}

const wordsOf = ({ message, path }: z.core.$ZodIssue) => (path.length ? `${path.join('.')}: ${message}` : message)
