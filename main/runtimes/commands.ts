import type { CommandsFor } from '../shell/brought-commands.ts'
import type { ShellCommand } from '../shell/contracts.ts'
import { packageProgramCommands } from './node/commands/package-programs.ts'
import { createPnpmCommand } from './node/commands/pnpm.ts'
import { createOfficeCommand } from './office/commands/office.ts'
import { createSofficeCommand } from './office/commands/soffice.ts'
import { pythonCommands } from './python/commands/python.ts'
import { createValidateSkillCommand } from './skills/commands/validate-skill.ts'

/** The commands that agents' shells get from the app's own Python, Node.js and office programs. */
export const runtimeCommands = async ({ chatId, layout, ...parts }: CommandsFor): Promise<readonly ShellCommand[]> => [
  ...pythonCommands(chatId, parts),
  createOfficeCommand(chatId),
  createPnpmCommand(chatId, layout),
  ...packageProgramCommands(chatId, layout),
  createSofficeCommand(chatId, layout),
  createValidateSkillCommand(),
]
