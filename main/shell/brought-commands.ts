import { joint } from '@tesselwick/shared/joint.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Layout, ShellCommand } from './contracts.ts'
import type { ProgramCommandParts } from './launch/path-programs/program-command.ts'

/** The shell for which a command is made. */
export type CommandsFor = ProgramCommandParts & { chatId: ChatId; layout: Layout }

/** Commands that other rooms add to every chat's shell, such as `python`, in whichever thread it runs. */
export const broughtCommands = joint<(shell: CommandsFor) => Promise<readonly ShellCommand[]>>('broughtCommands', async () => [])
