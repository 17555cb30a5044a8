import { currentCall, withinCall } from '../../base/turns/call-context.ts'
import { defineCommand, type ShellCommand, type ShellCommandResult } from '../contracts.ts'
import { programSearchPath } from '../launch/command-context.ts'
import { programsOnPath } from '../launch/path-programs/search.ts'

// Programs that commands of the shell run by themselves: never one that the agent put on its own PATH.

/** One of the app's own programs, or else the computer's. */
export async function appProgram(name: 'du' | 'ffmpeg' | 'ffprobe' | 'git'): Promise<string | undefined> {
  const [found] = await programsOnPath(name, { path: programSearchPath({}), pathExt: process.env['PATHEXT'] })
  return found
}

export const gitBinaryPath = (): Promise<string | undefined> => appProgram('git')

/** What a command answers whose program this computer lacks. */
export const noProgram = (name: string): ShellCommandResult => ({
  exitCode: 127,
  stdout: '',
  stderr: `${name}: this computer has no ${name}. Tell the person if the work needs it; they can install it.\n`,
})

/** Lets a program be started that may itself lie in a folder closed to the agent, as the app can. */
export function withProgramOpen<Answer>(program: string, work: () => Answer): Answer {
  const { nativeReach } = currentCall()
  return nativeReach ? withinCall({ nativeReach: { ...nativeReach, readOnly: [...nativeReach.readOnly, program] } }, work) : work()
}

/** A command that a program beside it in a pipeline is joined to by a pipe of the system. */
export const programCommand = (name: string, execute: ShellCommand['execute']): ShellCommand =>
  defineCommand(name, execute, { acceptsPipeHandoff: true })
