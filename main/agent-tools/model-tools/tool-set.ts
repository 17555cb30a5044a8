import type { Tool } from 'ai'
import type { ModelTool } from './model-tool.ts'

/** Every tool of the model. Each room adds its own here. */
export const TOOLS = {} satisfies Record<string, ModelTool>

const tools: ModelTool[] = Object.values(TOOLS)

export const TOOLS_BY_NAME: ReadonlyMap<string, ModelTool> = new Map(tools.map((tool) => [tool.name, tool]))

/** For turning stored calls into messages of a model. */
export const TOOLS_FOR_MODEL_OUTPUT: Record<string, Tool> = Object.fromEntries(tools.map((tool) => [tool.name, tool.staticAISDKTool()]))

/** The tool that a stored part is a call of. */
export function getToolByType(type: string): ModelTool | undefined {
  return TOOLS_BY_NAME.get(type.replace('tool-', ''))
}
