import type { AIGatewayModel } from '@tesselwick/ai-gateway/lib/model.ts'
import type { ToolCall, ToolExecute, ToolModelOutput } from '@tesselwick/workspace/lib/agent-tools/tool-contract.ts'
import type { ToolLabels } from '@tesselwick/workspace/lib/agent-tools/tools/labels.ts'
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { z } from 'zod'
import type { CallContext, SessionRole } from '../../shell/contracts.ts'

/**
 * One thing that the agent can do. It is reached as a tool of the model, as a subcommand of the
 * `tesselwick` program in the shell, or from a script, and every way takes the same input.
 */
export type Capability<Input extends z.ZodObject = z.ZodObject, Output = unknown> = {
  /** `<area>.<verb>`. */
  name: string
  /** One sentence. */
  summary: string
  input: Input
  output?: z.ZodType<Output>
  where?: Where
  /** Asked with a valid input, before the work. */
  gate?(input: z.output<Input>, context: CallContext): GateAnswer | Promise<GateAnswer>
  /** Fails by throwing. Absent for what is a tool only. */
  run?(input: z.output<Input>, context: CallContext): Output | Promise<Output>
  /** The app and its tool that a call with this input reaches, where it is a call of a connected app. */
  appCall?(input: z.output<Input>): { app: string; tool: string } | undefined
  /** What the command line prints. */
  text?(output: Output): string
  /** In place of `text`, where a result has failures to tell or a status of its own. */
  render?(output: Output, input: z.output<Input>): Rendered
  surfaces: {
    tool?: ToolSurface<Input, Output>
    cli?: CliSurface
    script?: ScriptSurface
  }
}

/** Who may call it, and where it exists. One record serves a whole area. */
export type Where = {
  roles?: readonly SessionRole[]
  /** What a session of another role reads. */
  roleRefusal?: string
  platforms?: readonly NodeJS.Platform[]
  available?: () => boolean
}

export type ToolSurface<Input extends z.ZodObject, Output> = {
  name: ToolName
  /** For the model that is to read it, where the words depend on it. */
  description: string | ((chatId: ChatId, model: AIGatewayModel) => string | Promise<string>)
  /** Read-only calls may run together. */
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
  /** Input fields that are taken as words, in their order. */
  positional?: readonly string[]
  /** The last of them takes every word that is left. */
  rest?: boolean
  /** The input field that piped text fills. */
  stdin?: string
  /** More lines of help. */
  help?: string
  /** The flags of fields whose names would make a poor one. */
  flagNames?: Readonly<Record<string, string>>
}

type ScriptSurface = { positional?: readonly string[] }

export type Rendered = { exitCode?: number; stdout: string; stderr?: string }

export type Guide = { app: string; guide: string }

export type GateAnswer =
  | { kind: 'allowed' }
  | { kind: 'refused'; message: string }
  /** The person has to answer this first; the caller hands it on. */
  | { kind: 'ask'; ask: unknown; message: string }
  /** A card is up already. */
  | { kind: 'card'; askId: string; message: string }
  /** Nothing was sent: the model has not read these apps' guides. */
  | { kind: 'read-first'; guides: Guide[] }

type FailureKind = 'failed' | 'refused' | 'ask' | 'card' | 'read-first' | 'stopped'

/** What a failed call answers, on every surface. */
export type CapabilityError = { kind: FailureKind; message: string; ask?: unknown; command?: string }

/** Thrown by a capability to end its call with words for the agent. */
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

/** Thrown where a command that the capability ran failed. */
export class CommandFailure extends Error {
  readonly command: string
  constructor(message: string, command: string) {
    super(message)
    this.command = command
  }
}

/** A capability as it is written; a registry holds those of every input side by side. */
export function defineCapability<Input extends z.ZodObject, Output>(capability: Capability<Input, Output>): Capability<Input, Output> {
  return capability
}
