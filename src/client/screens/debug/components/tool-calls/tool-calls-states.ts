/*
 * Defines the states a sample call can be shown in and a title for each tool, and combines them
 * into the list of states for the page.
 */
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'

/** The states of a call, including the ways in which it can end. */
export const toolCallsTabs = [
  { id: 'streaming', label: 'Being written' },
  { id: 'running', label: 'Running' },
  { id: 'done', label: 'Done' },
  { id: 'failed', label: 'Failed' },
  { id: 'stopped', label: 'Stopped' },
] as const
export type CallState = (typeof toolCallsTabs)[number]['id']

/**
 * Typed by tool name, so a tool without a title fails the type check. The order here is the order
 * on the page.
 */
export const TOOL_TITLES: Readonly<Record<ToolName, string>> = {
  bash: 'Run a command',
  read_file: 'Read a file',
  write_file: 'Write a file',
  edit_file: 'Edit a file',
  web_search: 'Search the web',
  web_fetch: 'Read a page of the web',
  ask_permission: 'Ask for permission',
  connect_app: 'Connect an app',
  load_skill: 'Load a skill',
  choose: 'Ask the person',
  offer_feedback: 'Offer to send feedback',
  generate_image: 'Make an image',
  unavailable: 'A tool that is gone',
}

/**
 * Gives "failed-bash", for example. The screen and the list below both use it, so that their ids
 * agree.
 */
export const toolCallStateId = (state: CallState, tool: string): string => `${state}-${tool}`

/**
 * Five states times 13 tools make 65 entries, such as "Run a command: failed" in the tab "failed".
 */
export const toolCallsStates = toolCallsTabs.flatMap(({ id: tab, label: state }) =>
  Object.entries(TOOL_TITLES).map(([tool, title]) => ({
    id: toolCallStateId(tab, tool),
    label: `${title}: ${state.toLowerCase()}`,
    tab,
  })),
)
