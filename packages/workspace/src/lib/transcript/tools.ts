import type { ToolName } from '../agent-tools/tools/tool-schemas.ts'

/** How calls are counted: "ran 3 commands", "edited 2 files". */
export type WorkKind = 'bash' | 'edit_file' | 'generate_image' | 'load_skill' | 'read_file' | 'web_fetch' | 'web_search'

type ToolLook = {
  /** Describes a finished call if the agent gave no explanation. */
  label: string
  /** Describes a call that is still in progress. */
  workingLabel: string
  /** Describes a failed call. Missing if `label` is still true then. */
  failedLabel?: string
  /** Missing for calls that don't count as work, such as questions. */
  work?: WorkKind
  /** What a step can show on a card. `stepShows` gets the details from the call. */
  shows?: 'file' | 'image' | 'generated' | 'page'
}

/** How the calls of each tool are described, wherever a chat is shown, counted or exported. */
const TOOL_LOOKS: Record<ToolName, ToolLook> = {
  ask_permission: { label: 'Asked for permission', workingLabel: 'Asking for permission' },
  bash: { label: 'Ran a command', workingLabel: 'Running a command', work: 'bash', shows: 'page' },
  choose: { label: 'Asked a question', workingLabel: 'Writing a question' },
  connect_app: { label: 'Asked to connect an app', workingLabel: 'Asking to connect an app' },
  edit_file: { label: 'Edited a file', workingLabel: 'Editing a file', failedLabel: 'Couldn’t edit a file', work: 'edit_file' },
  generate_image: {
    label: 'Made an image',
    workingLabel: 'Making an image',
    failedLabel: 'Couldn’t make an image',
    work: 'generate_image',
    shows: 'generated',
  },
  load_skill: { label: 'Loaded a skill', workingLabel: 'Loading a skill', failedLabel: 'Couldn’t load a skill', work: 'load_skill' },
  offer_feedback: { label: 'Offered to send feedback', workingLabel: 'Writing feedback' },
  read_file: {
    label: 'Read a file',
    workingLabel: 'Reading a file',
    failedLabel: 'Couldn’t read a file',
    work: 'read_file',
    shows: 'image',
  },
  unavailable: { label: 'Called a tool that is not there', workingLabel: 'Calling a tool' },
  web_fetch: { label: 'Opened a page', workingLabel: 'Opening a page', failedLabel: 'Couldn’t open a page', work: 'web_fetch' },
  web_search: { label: 'Searched the web', workingLabel: 'Searching the web', failedLabel: 'Couldn’t search the web', work: 'web_search' },
  write_file: {
    label: 'Wrote a file',
    workingLabel: 'Writing a file',
    failedLabel: 'Couldn’t write a file',
    work: 'edit_file',
    shows: 'file',
  },
}

/** How to describe a tool, given its name or the type of its parts. Tools of other builds are described by their names. */
export function toolLook(tool: string): ToolLook {
  const name = tool.startsWith('tool-') ? tool.slice('tool-'.length) : tool
  if (Object.hasOwn(TOOL_LOOKS, name)) return TOOL_LOOKS[name as ToolName]
  const words = name.replaceAll('_', ' ')
  return { label: words, workingLabel: words }
}
