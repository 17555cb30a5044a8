import { joint } from '@tesselwick/shared/joint.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Layout, ShellCommand } from './contracts.ts'
import type { ProgramCommandParts } from './launch/path-programs/program-command.ts'

/** The shell that a command is made for. */
export type CommandsFor = ProgramCommandParts & { chatId: ChatId; layout: Layout }

/** What other rooms bring to every shell of a chat, such as `python`, in whichever thread it runs. */
export const broughtCommands = joint<(shell: CommandsFor) => Promise<readonly ShellCommand[]>>('broughtCommands', async () => [])
