import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import type { Layout, ShellCommand } from '../contracts.ts'
import { processListers } from '../launch/outside-sandbox/process-listers.ts'
import { coreUtilityCommands } from './core-utility-routes/core-utility-commands.ts'
import { createDuCommand } from './du/du.ts'
import { createFfmpegCommand, createFfprobeCommand } from './ffmpeg.ts'
import { createGitCommand } from './git/git.ts'
import { osascriptCommand } from './path-programs/osascript.ts'
import { createRgCommand } from './rg/rg.ts'

/** The shell's own commands. For every chat, they replace those of the interpreter and programs on the PATH. */
export const chatCommands = (chatId: ChatId, layout: Layout): ShellCommand[] => [
  ...coreUtilityCommands({ chatId, layout }),
  createDuCommand({ chatId, layout }),
  createFfmpegCommand(chatId, layout),
  createFfprobeCommand(chatId, layout),
  createGitCommand({ chatId, layout }),
  createRgCommand({ chatId, layout }),
  ...processListers(chatId),
  ...(process.platform === 'darwin' ? [osascriptCommand] : []),
]
