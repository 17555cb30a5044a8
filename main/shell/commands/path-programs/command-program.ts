import path from 'node:path'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { shellPath } from '../../paths/spelling.ts'
import { appProgram, gitBinaryPath } from '../app-programs.ts'
import { RG_DISK_PATH } from '../rg/rg-disk-path.ts'

/** The programs behind those shell commands that run one. */
const COMMAND_PROGRAMS: Readonly<Record<string, (chatId: ChatId) => Promise<string | undefined> | string | undefined>> = {
  ffmpeg: () => appProgram('ffmpeg'),
  ffprobe: () => appProgram('ffprobe'),
  git: gitBinaryPath,
  node: () => process.execPath,
  rg: () => RG_DISK_PATH,
}

/** The path, as the shell spells it, of the program that one of the shell's own commands runs; undefined if there is none. */
export async function commandProgram(chatId: ChatId, name: string): Promise<string | undefined> {
  try {
    const program = Object.hasOwn(COMMAND_PROGRAMS, name) ? await COMMAND_PROGRAMS[name](chatId) : undefined
    return program && path.isAbsolute(program) ? shellPath(program) : undefined
  } catch {
    // If looking for the program fails, treat it as missing.
    return undefined
  }
}
