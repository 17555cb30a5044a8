/*
 * Declares the command words of `tesselwick`, with the help text around their subcommands, and
 * builds them for one shell call. commandOf fixes a word and its wording early and returns a
 * function that still needs the scope, so the constants below hold no state of a call.
 * programCommands then supplies scope and registry, and generatedCommand does the rest. The
 * entries it returns are what createTesselwickCommand lists and searches by word.
 */
import type { CallScope, ShellCommand } from '../../shell/contracts.ts'
import type { Capability } from '../capabilities/capability.ts'
import { CAPABILITIES } from '../capabilities/registry.ts'
import { canSearchX } from '../x-search/x-search.ts'
import { generatedCommand } from './generated-command.ts'
import { capabilitiesOf } from './subcommand.ts'
import type { ProgramCommand } from './tesselwick-command.ts'

/**
 * The second step of commandOf: the wording is settled by then, while the role and session come in
 * with the scope.
 */
type Create = (scope: CallScope, registry?: readonly Capability[]) => ShellCommand

const FLAGS = '--json, for the result as JSON, and --out <file>, to write it there.'

type Words = {
  /** The subcommand to run when none is given. */
  bare?: string
  /** What follows the command's own word in the first line of its help. */
  synopsis?: string
  /** What else is worth knowing before its subcommands. */
  about?: string
  /**
   * The line on the shared flags. Left out, it becomes the plural `These take ...`, which suits a
   * command with several subcommands.
   */
  flags?: string
}

/** Creates a command whose subcommands are the capabilities that begin with its word. */
const commandOf =
  (word: string, { about, bare, flags = `These take ${FLAGS}`, synopsis = '<subcommand> ...' }: Words = {}): Create =>
  (scope, registry) =>
    generatedCommand(
      {
        bare,
        name: `tesselwick ${word}`,
        scope,
        // `subcommands` arrives already indented by cliUsage, so only the `about` and `flags`
        // lines get their two spaces here. An `about` that is not set leaves no blank line behind.
        usage: (subcommands) =>
          [
            `Usage: tesselwick ${word} ${synopsis}`,
            '',
            ...[about, flags].flatMap((line) => (line === undefined ? [] : `  ${line}`)),
            subcommands,
          ].join('\n'),
        word,
      },
      registry,
    )

/**
 * With `bare` set, `tesselwick chats` alone runs `list`, and its usage needs `help` or a help
 * flag.
 */
const createChatsCommand = commandOf('chats', {
  bare: 'list',
  about: 'Every change shows the user a note in this chat, with Undo.',
})
const createProjectsCommand = commandOf('projects', { bare: 'list' })
/**
 * The synopsis shows flags directly after the word. That form works because generatedCommand puts
 * `list` in front when the first word is a flag, so `tesselwick activity --limit 5` runs `list
 * --limit 5`.
 */
const createActivityCommand = commandOf('activity', {
  bare: 'list',
  synopsis: '[--since 30m|2h|1d] [--grep <text>] [--limit <n>]',
  flags: `It takes ${FLAGS}`,
})
/**
 * There is no `bare` here, so the word alone prints the usage.
 */
const createMemoryCommand = commandOf('memory')
const createTaskCommand = commandOf('task', { about: 'A task is named by its id, t1, or by its title.' })
const createWindowCommand = commandOf('window', {
  bare: 'list',
  about: "It works in the tabs beside this chat, in the user's window.",
})
const createAppCommand = commandOf('app', {
  bare: 'list',
  about: 'An app is a service that the user connected. Its key is added to each call; you never see it.',
})
const createXCommand = commandOf('x', { about: 'It reads X through the Grok account that the user signed in.' })

/**
 * Returns the commands of `tesselwick` for one call of the shell. Each room adds its own here. Help leaves out commands that do nothing.
 */
export function programCommands(scope: CallScope, registry: readonly Capability[] = CAPABILITIES): ProgramCommand[] {
  // The order here is the order in the program's listing. An entry without `isOffered` counts as
  // offered.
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
  // `listed` affects only the listing. A command that is left out is still created and still found
  // by its word, so calling it gives its own answer and not `unknown command`.
  return commands.map(({ create, isOffered = () => true, summary, word }) => ({
    word,
    summary,
    command: create(scope, registry),
    listed: capabilitiesOf(word, registry).length > 0 && isOffered(),
  }))
}
