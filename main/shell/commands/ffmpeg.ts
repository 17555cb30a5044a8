/*
 * Builds the ffmpeg and ffprobe commands of a chat's shell. Both take the same path: the app's
 * program is looked up first, then the chat's context gives the environment and the host folder,
 * and the program runs natively with its outcome turned into a command result.
 */
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import type { Layout, ShellCommand } from '../contracts.ts'
import { resolveCommandContext } from '../launch/command-context.ts'
import { commandResult } from '../launch/command-result.ts'
import { hostPathArgs } from '../launch/host-path-args.ts'
import { programInput, runNative } from '../launch/run-native.ts'
import { appProgram, noProgram, programCommand } from './app-programs.ts'

const FFMPEG_COMMAND = 'ffmpeg'
const FFPROBE_COMMAND = 'ffprobe'

/** `-nostdin`, since ffmpeg would otherwise wait for keys that nobody presses. */
export const createFfmpegCommand = (chatId: ChatId, _layout?: Layout): ShellCommand =>
  mediaCommand(chatId, FFMPEG_COMMAND, ['-nostdin', '-hide_banner'])

/**
 * Has no `-nostdin`, which is an option of ffmpeg alone.
 */
export const createFfprobeCommand = (chatId: ChatId, _layout?: Layout): ShellCommand =>
  mediaCommand(chatId, FFPROBE_COMMAND, ['-hide_banner'])

function mediaCommand(chatId: ChatId, name: 'ffmpeg' | 'ffprobe', first: readonly string[]): ShellCommand {
  return programCommand(name, async (args, context) => {
    const program = await appProgram(name)
    // Ends the command before any context is resolved.
    if (!program) return noProgram(name)
    const { env, hostCwd } = await resolveCommandContext(chatId, context)
    // Variables from the command's context are spread last, so they win over `nodeExecEnv` where
    // both set the same name.
    const options = {
      cancelSignal: context.signal,
      cwd: hostCwd,
      env: { ...getWorkspaceConfig().nodeExecEnv, ...env },
      ...programInput(context),
    }
    return runNative(context, program, [...first, ...hostPathArgs(args)], options, (finished) => commandResult(finished, name))
  })
}
