/*
 * Derives the names for messages and their parts from the parameter of the model client's
 * doStream, so that they follow its signature when it changes.
 */
import type { ModelClient } from '../../clients/client-maker.ts'

/** The messages of a request in the model library's format. */
export type Prompt = Parameters<ModelClient['doStream']>[0]['prompt']
export type PromptMessage = Prompt[number]
type MessageOf<Role extends PromptMessage['role']> = Extract<PromptMessage, { role: Role }>
export type UserPart = MessageOf<'user'>['content'][number]
export type AssistantPart = MessageOf<'assistant'>['content'][number]
export type ToolResultPart = Extract<MessageOf<'tool'>['content'][number], { type: 'tool-result' }>
export type ToolResultOutput = ToolResultPart['output']
