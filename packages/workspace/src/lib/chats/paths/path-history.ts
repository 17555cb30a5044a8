import path from 'node:path'
import { hostPathWithin } from '@tesselwick/shared/host-path-within.ts'
import type { ChatId } from '../../ids/folder-name.ts'

// Works out where a path from a chat belongs now, judged only by its text. All paths here are absolute and written as in the agent's shell,
// with "/" between names.

/** A folder that was moved: every spelling of its old place, and its new one. */
export type MovedFolder = { chat?: ChatId; from: string[]; to: string }

export type PathHistory = {
  /** The workspace on this computer. */
  here: string
  /** Where the workspace was when the chat was used: on other computers, or earlier on this one. */
  roots: string[]
  moved?: MovedFolder[]
}

export const normalizePath = (given: string): string => path.posix.normalize(given).replace(/(?<=.)\/+$/, '')

/** The part of a path below a root, with a leading slash. Nothing for a path outside it. */
export const relativeWithin = (root: string, given: string): string | undefined => hostPathWithin(root, given, 'linux') ?? undefined

const joined = (folder: string, rest: string) => (rest === '/' ? folder : folder + rest)

/** Translates a path in another computer's workspace to this one. Returns any other path unchanged. */
export function inThisWorkspace(given: string, { here, roots }: Pick<PathHistory, 'here' | 'roots'>): string {
  // Try the longest root first, because one workspace may be inside another's folder.
  for (const root of [here, ...roots].toSorted((one, other) => other.length - one.length)) {
    const rest = relativeWithin(root, given)
    if (rest) return joined(here, rest)
  }
  return given
}

/** If a path is in a folder that was moved, returns its new path. */
export function underCurrentName(given: string, moved: readonly MovedFolder[] = []): string {
  for (const { from, to } of moved) {
    const rest = from.map((old) => relativeWithin(old, given)).find((found) => found !== undefined)
    if (rest !== undefined) return joined(to, rest)
  }
  return given
}
