import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ToolCall, ToolExecute, ToolModelOutput } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import type { ToolLabels } from '@tesselwick/workspace/lib/agent-tools/tools/labels.ts'
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { z } from 'zod'
import type { CallContext, SessionRole } from '../../shell/contracts.ts'

/**
 * One thing that the agent can do. It can be called as a tool of the model, as a subcommand of the shell's `tesselwick` program, or from a
 * script, always with the same input.
 */
export type Capability<Input extends z.ZodObject = z.ZodObject, Output = unknown> = {
  /** Written as `<area>.<verb>`. */
  name: string
  /** One sentence. */
  summary: string
  input: Input
  output?: z.ZodType<Output>
  where?: Where
  /** Checks whether the call may go ahead. Called with a valid input, before `run`. */
  gate?(input: z.output<Input>, context: CallContext): GateAnswer | Promise<GateAnswer>
  /** Does the work, and throws on failure. Absent for capabilities that are only a tool. */
  run?(input: z.output<Input>, context: CallContext): Output | Promise<Output>
  /** If this input makes it a call to a connected app, returns the app and its tool. */
  appCall?(input: z.output<Input>): { app: string; tool: string } | undefined
  /** Formats the output for the command line. */
  text?(output: Output): string
  /** Replaces `text` for results that need to report failures or an exit status. */
  render?(output: Output, input: z.output<Input>): Rendered
  surfaces: {
    tool?: ToolSurface<Input, Output>
    cli?: CliSurface
    script?: ScriptSurface
  }
}

/** Who may call a capability, and where it exists. All capabilities of an area share one record. */
export type Where = {
  roles?: readonly SessionRole[]
  /** What a session with another role is told. */
  roleRefusal?: string
  platforms?: readonly NodeJS.Platform[]
  available?: () => boolean
}

export type ToolSurface<Input extends z.ZodObject, Output> = {
  name: ToolName
  /** A function where the text depends on the chat or on the model that reads it. */
  description: string | ((chatId: ChatId, model: AIGatewayModel) => string | Promise<string>)
  /** Read-only calls may run at the same time. */
  readOnly: boolean
  output: z.ZodType<Output>
  timeoutMs(call: Pick<ToolCall<z.output<Input> & ToolLabels>, 'input'>): number
  execute(call: ToolCall<z.output<Input> & ToolLabels>): ReturnType<ToolExecute<unknown, Output>>
  toModelOutput(call: { input: z.output<Input> & ToolLabels; output: Output; toolCallId: string }): ToolModelOutput
}

type CliSurface = {
  /** The command after `tesselwick`, and its subcommand. */
  words: readonly [command: string, subcommand: string]
  aliases?: readonly string[]
  /** Input fields that are read from the plain words, in order. */
  positional?: readonly string[]
  /** Whether the last positional field takes all remaining words. */
  rest?: boolean
  /** The input field that piped text fills. */
  stdin?: string
  /** More lines for the help. */
  help?: string
  /** Flags for fields whose own names would make poor ones. */
  flagNames?: Readonly<Record<string, string>>
}

type ScriptSurface = { positional?: readonly string[] }

export type Rendered = { exitCode?: number; stdout: string; stderr?: string }

export type Guide = { app: string; guide: string }

export type GateAnswer =
  | { kind: 'allowed' }
  | { kind: 'refused'; message: string }
  /** The person has to answer this first. The caller raises the ask. */
  | { kind: 'ask'; ask: unknown; message: string }
  /** A card for the person is already up. */
  | { kind: 'card'; askId: string; message: string }
  /** Nothing was sent, because the model hasn't read these apps' guides yet. */
  | { kind: 'read-first'; guides: Guide[] }

type FailureKind = 'failed' | 'refused' | 'ask' | 'card' | 'read-first' | 'stopped'

/** The error of a failed call, whether it came from a tool, the shell or a script. */
export type CapabilityError = { kind: FailureKind; message: string; ask?: unknown; command?: string }

/** Thrown by a capability to end its call with a message for the agent. */
export class CapabilityFailure extends Error {
  readonly kind: FailureKind
  /** An ask that was raised before the failure. */
  readonly askId: string | undefined
  constructor(message: string, { askId, kind = 'failed' }: { kind?: FailureKind; askId?: string } = {}) {
    super(message)
    this.kind = kind
    this.askId = askId
  }
}

/** Thrown when a command that the capability ran has failed. */
export class CommandFailure extends Error {
  readonly command: string
  constructor(message: string, command: string) {
    super(message)
    this.command = command
  }
}

/** Checks a capability's types where it is written, and returns it in the general form that the registry holds. */
export function defineCapability<Input extends z.ZodObject, Output>(capability: Capability<Input, Output>): Capability<Input, Output> {
  return capability
}
