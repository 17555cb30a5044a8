import { findProgram } from '@tesselwick/shared/processes/start-program.ts'
import { currentCall, withinCall } from '../../base/turns/call-context.ts'
import { defineCommand, type ShellCommand, type ShellCommandResult } from '../contracts.ts'
import { programSearchPath } from '../launch/command-context.ts'

// Programs that the shell's commands run themselves. They never come from folders where an agent could have put them.

/** The app's own copy of a program, or else the computer's. */
export async function appProgram(name: 'du' | 'ffmpeg' | 'ffprobe' | 'git'): Promise<string | undefined> {
  return findProgram(name, programSearchPath({}))
}

export const gitBinaryPath = (): Promise<string | undefined> => appProgram('git')

/** The answer of a command whose program is missing on this computer. */
export const noProgram = (name: string): ShellCommandResult => ({
  exitCode: 127,
  stdout: '',
  stderr: `${name}: this computer has no ${name}. Tell the person if the work needs it; they can install it.\n`,
})

/** Allows starting a program that is in a folder closed to the agent, since the app itself may use it. */
export function withProgramOpen<Answer>(program: string, work: () => Answer): Answer {
  const { nativeReach } = currentCall()
  return nativeReach ? withinCall({ nativeReach: { ...nativeReach, readOnly: [...nativeReach.readOnly, program] } }, work) : work()
}

/** A command that is connected to neighboring programs in a pipeline through a pipe of the system. */
export const programCommand = (name: string, execute: ShellCommand['execute']): ShellCommand =>
  defineCommand(name, execute, { acceptsPipeHandoff: true })
