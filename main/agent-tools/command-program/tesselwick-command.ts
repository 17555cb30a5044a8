import { defineCommand, type ShellCommand } from '../../shell/contracts.ts'
import { failed, printed } from './generated-command.ts'

export type ProgramCommand = {
  word: string
  summary: string
  command: ShellCommand
  /** Set to false to leave the command out of the program's own listing. */
  listed?: boolean
}

/** Creates the app's own program in the agent's shell. Its first word names a command. */
export function createTesselwickCommand(commands: readonly ProgramCommand[]): ShellCommand {
  const listed = commands.filter((command) => command.listed !== false)
  const width = Math.max(0, ...listed.map(({ word }) => word.length))
  const listing = [
    'Usage: tesselwick <command> ...',
    '',
    ...listed.map(({ summary, word }) => `  ${word.padEnd(width)}  ${summary}`),
    '',
    "`tesselwick <command> help` prints one command's own usage.",
    '',
  ].join('\n')
  return defineCommand('tesselwick', async ([word, ...words], context) => {
    if (word === undefined || ['help', '--help', '-h'].includes(word)) return printed(listing)
    const found = commands.find((command) => command.word === word)
    return found ? found.command.execute(words, context) : failed(`tesselwick: unknown command "${word}".\n\n${listing}`)
  })
}
