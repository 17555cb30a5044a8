import { BashInputSchema, BashOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/bash.ts'
import { ReadFileOutputSchema, WriteFileOutputSchema } from '@tesselwick/workspace/lib/agent-tools/tools/files.ts'
import { TOOL_NAMES } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { MessageId } from '@tesselwick/workspace/lib/ids/store-id.ts'
import type { SessionMessage } from '@tesselwick/workspace/lib/session-message/message.ts'
import type { SessionMessagePart } from '@tesselwick/workspace/lib/session-message/part.ts'
import { isToolPart } from '@tesselwick/workspace/lib/session-message/predicates.ts'
import { z } from 'zod'
import type { OfSession } from '../base/turns/turn-hook.ts'
import { shellPath } from '../shell/paths/spelling.ts'
import { readModelWindow, readSession } from './capabilities/session-view.ts'

// What a session knows of a file is on record: it has read all of it, or it has written all of it. Edits, programs and parts of a text don't count.

export type OfCall = OfSession & { messageId: MessageId }

/** A file's path as the session's shell spells it, and as its tools show it. */
type ShownFile = { file: string; shown: string }

/** When a session was last sent the whole text of a file, in milliseconds, and that text. Without one, its first message counts. */
export async function lastSent({ messageId, ...of }: OfCall, file: ShownFile): Promise<{ at: number; text?: string }> {
  const history = (await readSession(of))?.history ?? []
  const earlier = history.filter(({ id }) => id < messageId)
  for (const message of earlier.toReversed())
    for (const part of message.parts.toReversed()) {
      const text = wholeText(part, message, file)
      // What was saved while the call ran may be missing in it.
      if (text !== undefined) return { at: (part.metadata.startedAt ?? part.metadata.createdAt).getTime(), text }
    }
  return { at: (history[0]?.parts[0]?.metadata.createdAt ?? new Date()).getTime() }
}

/** `cat` with a single file, also after changing into its folder. */
const PRINTS_FILE = /^\s*(?:cd\s+(?:'[^']*'|"[^"]*"|[^\s;&|]+)\s*&&\s*)?cat\s+(?:'[^']*'|"[^"]*"|[^\s;&|<>*?'"-][^\s;&|<>*?'"]*)\s*$/

/** The whole text of the file, if this part of a message has it. */
function wholeText(part: SessionMessagePart, message: SessionMessage, { file, shown }: ShownFile): string | undefined {
  if (!isToolPart(part) || part.output === undefined) return undefined
  if (part.type === `tool-${TOOL_NAMES.readFile}`) {
    const { data: read } = ReadFileOutputSchema.safeParse(part.output)
    const isWhole = read?.state === 'text' && read.filePath === shown && read.firstLine === 1 && !read.stoppedAt && !read.linesCut
    return isWhole ? read.content : undefined
  }
  if (part.type === `tool-${TOOL_NAMES.writeFile}`) {
    const { data: written } = WriteFileOutputSchema.safeParse(part.output)
    return written?.filePath === shown ? written.content : undefined
  }
  if (part.type !== `tool-${TOOL_NAMES.bash}`) return undefined
  const [input, output] = [BashInputSchema.safeParse(part.input).data, BashOutputSchema.safeParse(part.output).data]
  if (!input || !output || output.exitCode !== 0 || output.truncated || !PRINTS_FILE.test(input.command)) return undefined
  const read = message.parts.flatMap((each) =>
    each.type === 'data-stepFacts' && each.data.step === part.metadata.id ? each.data.files.map(({ path }) => shellPath(path)) : [],
  )
  return read.length === 1 && read[0] === file ? output.output : undefined
}

const FileOutputSchema = z.object({ filePath: z.string(), isNewFile: z.boolean().optional(), state: z.string().optional() })

/** Whether the model knows a file at a path that it has neither made nor removed itself. */
export async function knowsFile(of: OfSession, { file, shown }: ShownFile): Promise<boolean> {
  const parts = (await readModelWindow(of))?.flatMap((message) => message.parts) ?? []
  const known = parts.flatMap((part) => {
    if (part.type === 'data-stepFacts') return part.data.files.flatMap(({ change, path }) => (shellPath(path) === file ? change : []))
    const output = FileOutputSchema.safeParse(isToolPart(part) && part.output).data
    return output?.filePath !== shown ? [] : output.isNewFile ? 'created' : (output.state ?? 'changed')
  })
  return known.length > 0 && !known.some((how) => ['created', 'deleted', 'does-not-exist'].includes(how))
}
