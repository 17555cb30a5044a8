import { browserOfCalls } from './bash-services.ts'

/** Describes the shell to the model. The session's own notes tell of folders and of what else is true of one computer. */
export function bashDescription(): string {
  const browser = browserOfCalls()?.description()
  return browser ? `${BASH_DESCRIPTION}\n\n\`agent-browser\`: ${browser}` : BASH_DESCRIPTION
}

const BASH_DESCRIPTION = `Runs a bash command in the chat's shell, on the user's computer.

- Every call begins anew in the chat's work folder: \`cd\` and variables last for the call. Files stay.
- Besides what a POSIX shell has there are \`rg\`, \`git\` (without the user's identity and credentials), \`node\`, \`ffmpeg\`, \`ffprobe\`, \`office\` (draws the pages of office documents, converts them and recalculates workbooks; \`office help\` tells how; after writing formulas into a workbook, end with \`office recalc\`, or it has no results), and the programs of the computer.
- Programs run in a sandbox that holds them to the folders open to you. A refusal says whether you can ask the user for the folder; don't look for another way in.
- To leave a server or watcher running, end the command with a single \`&\`. The call returns its process id at once: \`fg\` reads what it writes, \`jobs\` lists what runs, \`kill\` stops it. Use \`&\` for nothing else.
- Nobody can type into a command. Give it its answers as arguments or on its standard input.
- Of a long output only the beginning and the end are shown. Send it to a file and search that with \`rg\`.`
