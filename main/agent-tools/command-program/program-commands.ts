import type { CallScope, ShellCommand } from '../../shell/contracts.ts'
import type { Capability } from '../capabilities/capability.ts'
import { CAPABILITIES } from '../capabilities/registry.ts'
import { canSearchX } from '../x-search/x-search.ts'
import { generatedCommand } from './generated-command.ts'
import { capabilitiesOf } from './subcommand.ts'
import type { ProgramCommand } from './tesselwick-command.ts'

type Create = (scope: CallScope, registry?: readonly Capability[]) => ShellCommand

const FLAGS = 'take --json, for the result as JSON, and --out <file>, to write it there.'
const usageOf = (synopsis: string, ...lines: string[]) => [`Usage: tesselwick ${synopsis}`, '', ...lines.map((line) => `  ${line}`)]

const createChatsCommand: Create = (scope, registry) =>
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

const createProjectsCommand: Create = (scope, registry) =>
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

const createActivityCommand: Create = (scope, registry) =>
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

const createMemoryCommand: Create = (scope, registry) =>
  generatedCommand(
    {
      name: 'tesselwick memory',
      scope,
      usage: (subcommands) => [...usageOf('memory <subcommand> ...', `These ${FLAGS}`), subcommands].join('\n'),
      word: 'memory',
    },
    registry,
  )

const createTaskCommand: Create = (scope, registry) =>
  generatedCommand(
    {
      name: 'tesselwick task',
      scope,
      usage: (subcommands) =>
        [...usageOf('task <subcommand> ...', 'A task is named by its id, t1, or by its title.', `These ${FLAGS}`), subcommands].join('\n'),
      word: 'task',
    },
    registry,
  )

const createWindowCommand: Create = (scope, registry) =>
  generatedCommand(
    {
      bare: 'list',
      name: 'tesselwick window',
      scope,
      usage: (subcommands) =>
        [
          ...usageOf('window <subcommand> ...', "It works in the tabs beside this chat, in the user's window.", `These ${FLAGS}`),
          subcommands,
        ].join('\n'),
      word: 'window',
    },
    registry,
  )

const createAppCommand: Create = (scope, registry) =>
  generatedCommand(
    {
      bare: 'list',
      name: 'tesselwick app',
      scope,
      usage: (subcommands) =>
        [
          ...usageOf(
            'app <subcommand> ...',
            'An app is a service that the user connected. Its key is added to each call; you never see it.',
            `These ${FLAGS}`,
          ),
          subcommands,
        ].join('\n'),
      word: 'app',
    },
    registry,
  )

const createXCommand: Create = (scope, registry) =>
  generatedCommand(
    {
      name: 'tesselwick x',
      scope,
      usage: (subcommands) =>
        [
          ...usageOf('x <subcommand> ...', 'It reads X through the Grok account that the user signed in.', `These ${FLAGS}`),
          subcommands,
        ].join('\n'),
      word: 'x',
    },
    registry,
  )

/**
 * Returns the commands of `tesselwick` for one call of the shell. Each room adds its own here. Help leaves out commands that do nothing.
 */
export function programCommands(scope: CallScope, registry: readonly Capability[] = CAPABILITIES): ProgramCommand[] {
  const commands = [
    { word: 'task', summary: 'Starts, steers and stops tasks: work of yours that goes on in the background.', create: createTaskCommand },
    { word: 'app', summary: 'Works in the services that the user connected, and sets new ones up.', create: createAppCommand },
    { word: 'window', summary: 'Shows the user pages, files and folders beside this chat.', create: createWindowCommand },
    { word: 'chats', summary: "Lists and organises the user's chats.", create: createChatsCommand },
    { word: 'projects', summary: "Lists the user's projects, and retires them.", create: createProjectsCommand },
    { word: 'memory', summary: 'Keeps what is worth knowing about the user in every chat.', create: createMemoryCommand },
    { word: 'activity', summary: 'Shows what the user did in the app lately.', create: createActivityCommand },
    { word: 'x', summary: 'Finds posts on X, and reads threads.', create: createXCommand, isOffered: canSearchX },
  ]
  return commands.map(({ create, isOffered = () => true, summary, word }) => ({
    word,
    summary,
    command: create(scope, registry),
    listed: capabilitiesOf(word, registry).length > 0 && isOffered(),
  }))
}
