import path from 'node:path'
import { startProgram } from '@tesselwick/shared/processes/start-program.ts'
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Logger } from '@tesselwick/shared/logger.ts'
import type { RunProgram } from '@tesselwick/shared/program-runner.ts'
import type { Launches, LaunchOptions } from '../types/launches.ts'
import { claimPlace } from './claim-place.ts'
import { registerLinkScheme } from './link-scheme.ts'
import { sortArguments, type SortedArguments } from './sort-arguments.ts'

type LaunchServices = {
  run: RunProgram
  logger: Logger
  appName: string
  /** The command that starts this app, without arguments that the person added. */
  command?: string[]
  platform?: NodeJS.Platform
  environment?: Record<string, string | undefined>
}

type LaunchNews = {
  arguments: { arguments: string[]; workingFolder: string }
  link: string
  files: string[]
  activate: void
}

/**
 * Returns whether this is the first launch of this name. If not, it has handed its arguments to the first one, and should end. The first
 * launch receives its own links and files as events, too, so that both come the same way. Throws, with a sentence for the person, if the
 * first launch doesn't answer.
 */
export async function claimLaunch(
  options: LaunchOptions,
  services: LaunchServices,
): Promise<{ first: true; launches: Launches } | { first: false }> {
  const { logger, platform = process.platform, environment = process.env, command = startCommand(environment) } = services
  const news = createPublisher<LaunchNews>((error, name) => logger.error(`A listener of a launch's "${name}" failed`, error))
  const kept = new Map<keyof LaunchNews, unknown[]>()
  const tell = <Name extends keyof LaunchNews>(name: Name, value: LaunchNews[Name]) => {
    const waiting = kept.get(name)
    if (waiting !== HEARD) kept.set(name, [...(waiting ?? []), value])
    else news.publish(name, value)
  }
  const tellSorted = ({ links, files }: SortedArguments) => {
    for (const link of links) tell('link', link)
    if (files.length) tell('files', files)
  }

  const message = { arguments: options.arguments, workingFolder: options.workingFolder }
  const place = await claimPlace({ folder: options.folder, name: options.name, platform, message, onMessage: take })
  if (!place) return { first: false }
  tellSorted(sortArguments(message, options.linkScheme))

  function take(later: typeof message) {
    const sorted = sortArguments(later, options.linkScheme)
    if (sorted.rest.length) tell('arguments', { arguments: sorted.rest, workingFolder: later.workingFolder })
    tellSorted(sorted)
    if (!later.arguments.length) tell('activate', undefined)
  }

  return {
    first: true,
    launches: {
      on(name, listener) {
        const end = news.subscribe(name, listener)
        const waiting = kept.get(name) ?? []
        kept.set(name, HEARD)
        for (const value of waiting) news.publish(name, value as LaunchNews[typeof name])
        return end
      },
      registerLinkScheme: () => registerLinkScheme({ ...services, command, platform, environment, scheme: options.linkScheme }),
      restart: (extraArguments = []) => restartOnExit([...command, ...extraArguments], options.workingFolder),
      release: () => place.release(),
    },
  }
}

/** Marks a name that already has a listener, so that no values are kept for it. */
const HEARD: unknown[] = []

/**
 * The command that starts this app, without arguments. An AppImage is mounted at a new path on every launch; `APPIMAGE` holds the path of
 * its file. An installed app is started through a link that leads to its newest version, while `execPath` is the file behind it.
 */
export function startCommand({ APPIMAGE }: Record<string, string | undefined>): string[] {
  const program = path.isAbsolute(process.argv0) ? process.argv0 : process.execPath
  return APPIMAGE ? [APPIMAGE] : [program, ...process.execArgv, process.argv[1]]
}

let next: { command: string[]; workingFolder: string } | undefined

/** Starts the command when this process exits. A later call replaces an earlier one. */
function restartOnExit(command: string[], workingFolder: string): void {
  if (!next) {
    process.on('exit', () => {
      if (!next) return
      const [program, ...args] = next.command
      // The process has started when `spawn` returns. It waits until this one has given up its place.
      startProgram(program, args, { cwd: next.workingFolder, detached: true, isPersons: true, stdio: 'ignore' }).on('error', () => {}).unref() // prettier-ignore
    })
  }
  next = { command, workingFolder }
}
