/*
 * Plays later launches and restarts in memory: `tell` publishes to whoever subscribed through
 * `on`, while a restart is merely written down and the process runs on.
 */
import { createPublisher } from '@tesselwick/shared/publisher.ts'
import type { Launches } from '../types/launches.ts'
import { rethrow } from './rethrow.ts'

type LaunchNews = { arguments: { arguments: string[]; workingFolder: string }; link: string; files: string[]; activate: void }

export type MemoryLaunches = Launches & {
  /** A later launch asks for something. */
  tell<Name extends keyof LaunchNews>(name: Name, value: LaunchNews[Name]): void
  /** The extra arguments of each requested restart. */
  restarts: string[][]
}

export function createMemoryLaunches(): MemoryLaunches {
  const news = createPublisher<LaunchNews>(rethrow)
  const restarts: string[][] = []
  return {
    on: (name, listener) => news.subscribe(name, listener),
    registerLinkScheme: async () => true,
    // A call without arguments adds an empty list, so the length of `restarts` is the number of
    // calls.
    restart: (extraArguments = []) => void restarts.push(extraArguments),
    release: async () => {},
    tell: (name, value) => news.publish(name, value),
    restarts,
  }
}
