import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import type { ChatId } from '../../ids/folder-name.ts'

// Where a path that a chat kept belongs, judged by its words alone. All paths here are absolute and as the
// agent's shell spells them, with "/" between names.

/** Another computer that wrote in the chat. */
export type Writer = { computer: string; home: string; root: string }
/** A folder that was moved: every spelling of its old place, and its new one. */
export type MovedFolder = { chat?: ChatId; from: string[]; to: string }

export type PathHistory = {
  /** This computer's workspace and home folder. */
  here: string
  home: string
  writers: Writer[]
  moved?: MovedFolder[]
}

export const normalizePath = (given: string): string => path.posix.normalize(given).replace(/(?<=.)\/+$/, '')

/** What of a path lies below a root, with its leading slash; nothing for a path outside it. */
export const relativeWithin = (root: string, given: string): string | undefined => hostPathWithin(root, given, 'linux') ?? undefined

const joined = (folder: string, rest: string) => (rest === '/' ? folder : folder + rest)

/** A path of another computer's workspace, in this computer's; any other path as it is. */
export function inThisWorkspace(given: string, { here, writers }: Pick<PathHistory, 'here' | 'writers'>): string {
  // The longest root first: a workspace can lie in another one's folder.
  for (const root of [here, ...writers.map((writer) => writer.root)].toSorted((one, other) => other.length - one.length)) {
    const rest = root && relativeWithin(root, given)
    if (rest) return joined(here, rest)
  }
  return given
}

/** The name of the computer in whose home folder a path lies that is nowhere here. */
export function computerHolding(given: string, history: PathHistory): string | undefined {
  if (!given.startsWith('/') || inThisWorkspace(given, history) !== given) return undefined
  return history.writers.find(({ home }) => home && home !== history.home && relativeWithin(home, given) !== undefined)?.computer
}

/** The path below the place that its folder was moved to. */
export function underCurrentName(given: string, moved: readonly MovedFolder[] = []): string {
  for (const { from, to } of moved) {
    const rest = from.map((old) => relativeWithin(old, given)).find((found) => found !== undefined)
    if (rest !== undefined) return joined(to, rest)
  }
  return given
}
