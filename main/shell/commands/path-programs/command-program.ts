import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { shellPath } from '../../paths/spelling.ts'
import { appProgram, gitBinaryPath } from '../app-programs.ts'
import { RG_DISK_PATH } from '../rg/rg-disk-path.ts'

/** What runs behind commands of the shell that are programs. */
const COMMAND_PROGRAMS: Readonly<Record<string, (chatId: ChatId) => Promise<string | undefined> | string | undefined>> = {
  ffmpeg: () => appProgram('ffmpeg'),
  ffprobe: () => appProgram('ffprobe'),
  git: gitBinaryPath,
  node: () => process.execPath,
  rg: () => RG_DISK_PATH,
}

/** The program that one of the shell's own commands runs, as the shell spells its path, or nothing. */
export async function commandProgram(chatId: ChatId, name: string): Promise<string | undefined> {
  try {
    const program = Object.hasOwn(COMMAND_PROGRAMS, name) ? await COMMAND_PROGRAMS[name](chatId) : undefined
    return program && path.isAbsolute(program) ? shellPath(program) : undefined
  } catch {
    // A program that can't be looked for is none.
    return undefined
  }
}
