import type { CallScope, ShellCommand } from '../../shell/contracts.ts'
import type { Capability } from '../capabilities/capability.ts'
import { generatedCommand } from './generated-command.ts'

type Create = (scope: CallScope, registry?: readonly Capability[]) => ShellCommand

const FLAGS = 'take --json, for the result as JSON, and --out <file>, to write it there.'
const usageOf = (synopsis: string, ...lines: string[]) => [`Usage: tesselwick ${synopsis}`, '', ...lines.map((line) => `  ${line}`)]

export const createChatsCommand: Create = (scope, registry) =>
  generatedCommand(
    {
      bare: 'list',
      name: 'tesselwick chats',
      scope,
      usage: (subcommands) =>
        [
          ...usageOf('chats <subcommand> ...', 'Every change shows the user a note in this chat, with Undo.', `These ${FLAGS}`),
          subcommands,
        ].join('\n'),
      word: 'chats',
    },
    registry,
  )

export const createProjectsCommand: Create = (scope, registry) =>
  generatedCommand(
    {
      bare: 'list',
      name: 'tesselwick projects',
      scope,
      usage: (subcommands) => [...usageOf('projects <subcommand> ...', `These ${FLAGS}`), subcommands].join('\n'),
      word: 'projects',
    },
    registry,
  )

export const createActivityCommand: Create = (scope, registry) =>
  generatedCommand(
    {
      bare: 'list',
      name: 'tesselwick activity',
      scope,
      usage: (subcommands) =>
        [
          ...usageOf(
            'activity [--since 30m|2h|1d] [--grep <text>] [--limit <n>]',
            'It takes --json, for the result as JSON, and --out <file>, to write it there.',
          ),
          subcommands,
        ].join('\n'),
      word: 'activity',
    },
    registry,
  )
