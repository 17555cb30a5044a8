import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Layout, ShellCommand } from '../contracts.ts'
import { processListers } from '../launch/outside-sandbox/process-listers.ts'
import { coreUtilityCommands } from './core-utility-routes/core-utility-commands.ts'
import { createDuCommand } from './du/du.ts'
import { createFfmpegCommand, createFfprobeCommand } from './ffmpeg.ts'
import { createGitCommand } from './git/git.ts'
import { createOfficeCommand } from './office/office.ts'
import { packageProgramCommands } from './package-programs/package-programs.ts'
import { osascriptCommand } from './path-programs/osascript.ts'
import { createPnpmCommand } from './pnpm/pnpm.ts'
import { createRgCommand } from './rg/rg.ts'
import { createSofficeCommand } from './soffice/soffice.ts'
import { createValidateSkillCommand } from './validate-skill.ts'

/** The commands that run in every shell of a chat, in place of the interpreter's or of a program on the PATH. */
export const chatCommands = (chatId: ChatId, layout: Layout): ShellCommand[] => [
  ...coreUtilityCommands({ chatId, layout }),
  createDuCommand({ chatId, layout }),
  createFfmpegCommand(chatId, layout),
  createFfprobeCommand(chatId, layout),
  createGitCommand({ chatId, layout }),
  createOfficeCommand(chatId),
  createPnpmCommand(chatId, layout),
  createRgCommand({ chatId, layout }),
  ...packageProgramCommands(chatId, layout),
  ...processListers(chatId),
  createSofficeCommand(chatId, layout),
  createValidateSkillCommand(),
  ...(process.platform === 'darwin' ? [osascriptCommand] : []),
]
