import { accessSync, constants, existsSync, lstatSync } from 'node:fs'
import path from 'node:path'
import { hostPathWithin, isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import type { Rule, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { isClosedDiskRoot, statsAt } from '../places/host-paths.ts'
import { appFolderParents } from '../places/closed-to-agents.ts'
import { withoutEscapes } from './reach.ts'

/** Writes a host path for a note: in the agent's spelling, and quoted so that a name can't pass for words of the note. */
export type Shown = (hostPath: string) => string

type AskableFolder = { folder: string } | { refusal: string; why: string }

type Asked = {
  hostPath: string
  isDirectory: boolean
  /** Whether the agent asked for this very folder, and it exists. */
  isNamed?: boolean
  /** The rule that refused the path. */
  rule?: Rule
  rules: RuleSet
}

/**
 * The folder that a card asks for: the one that the agent named. For anything else, it is one level below the folder of the rule that asks.
 * That way the person sees a folder that they made, and not all of Documents or something five levels down.
 */
function folderToAskFor({ hostPath, isDirectory, isNamed, rule, rules }: Asked): string {
  // The folders that these rules protect only open as a whole.
  if (rule?.keeps) return rules.rules.find((each) => each.keeps && isAtOrIn(each.path, rule.path))?.path ?? rule.path
  if (isNamed) return hostPath
  if (rule?.place === 'passwords' || rule?.denied) return rule.path
  const isAboveHome = rule && isAtOrIn(rule.path, rules.home) && isAtOrIn(rules.home, hostPath)
  // For a hidden file directly in the home folder, there is no suitable folder to ask for.
  if (rule?.dotEntries && !isDirectory && path.dirname(hostPath) === rule.path && statsAt(hostPath)) return hostPath
  const root = rule && !rule.dotEntries && !rule.readable && !isAboveHome ? rule.path : rules.home
  const below = hostPathWithin(root, hostPath)
  if (below === null) return isDirectory ? hostPath : path.dirname(hostPath)
  const names = below.split('/').filter(Boolean)
  const segments = isDirectory ? names : names.slice(0, -1)
  const upTo = (count: number) => path.join(root, ...segments.slice(0, count))
  const isPassedOver = (folder: string) =>
    holdsAppData(rules, folder) ||
    (rule?.place === 'appFiles' && appFolderParents(rules.home).some((parent) => hostPathWithin(parent, folder) === '/'))
  let count = Math.min(1, segments.length)
  while (count < segments.length && isPassedOver(upTo(count))) count++
  return upTo(count)
}

/**
 * A path with its accents as on disk, which may store them apart from their letters. Only for finding what to ask for: what the agent may do
 * with a path as written isn't judged by another one.
 */
export function withAccentsOnDisk(hostPath: string): string {
  const parent = path.dirname(hostPath)
  if (parent === hostPath || hostPath.normalize('NFD') === hostPath.normalize('NFC') || statsAt(hostPath)) return hostPath
  const folder = withAccentsOnDisk(parent)
  const name = path.basename(hostPath)
  const spelled = [name, name.normalize('NFC'), name.normalize('NFD')].map((each) => path.join(folder, each))
  return spelled.find(statsAt) ?? spelled[0]
}

/** The folder that a card can ask for, or why there is none: in words for the agent and for the person. */
export function askableFolder({ onDisk, shown, ...asked }: Asked & { onDisk: boolean; shown: Shown }): AskableFolder {
  const { hostPath, isDirectory, rules } = asked
  let folder = folderToAskFor(asked)
  if (onDisk) while (!existsSync(folder) && path.dirname(folder) !== folder) folder = path.dirname(folder)
  // Skip folders in which this account can't change anything, such as those of another account.
  const deepest = isDirectory ? hostPath : path.dirname(hostPath)
  while (existsSync(folder) && !accountCanWrite(folder)) {
    const next = hostPathWithin(folder, deepest)?.split('/').find(Boolean)
    if (!next) break
    folder = path.join(folder, next)
  }
  const isHome = hostPathWithin(rules.home, folder) === '/'
  const made = isHome ? newHomeFolder(rules.home, deepest) : undefined
  if (made !== undefined) return { folder: made }
  if (isHome || isClosedDiskRoot(folder))
    return {
      refusal: `${shown(hostPath)} is directly in ${shown(folder)}, which can't be asked for whole. Work in your work folder, or a folder the person names.${isHome && rules.asker ? ' A new folder there can be asked for by its full path, and is made with their yes.' : ''}`,
      why: 'Tesselwick never asks for your whole home folder or a whole disk.',
    }
  if (holdsAppData(rules, folder, { beyondWorkspaces: true }))
    return {
      refusal: `${shown(hostPath)} is in ${shown(folder)}, which holds Tesselwick's own data, so it can't be asked for whole. Work in your work folder, or a folder the person names.`,
      why: "That folder has Tesselwick's own data in it.",
    }
  return { folder }
}

/**
 * The folder directly in the home folder that is missing on the way to a path. A card can ask for it, and the app makes it once the person
 * agrees. Not where programs look for others, or for their settings.
 */
export function newHomeFolder(home: string, inside: string): string | undefined {
  const name = hostPathWithin(home, inside)?.split('/').find(Boolean)
  if (name === undefined || name.startsWith('.')) return undefined
  const folder = path.join(home, name)
  const isSearched = ['bin', 'node_modules'].some((each) => isAtOrIn(path.join(home, each), folder))
  return isSearched || lstatSync(folder, { throwIfNoEntry: false }) ? undefined : folder
}

/** Whether a folder is or contains the app's own data. `beyondWorkspaces` ignores the data inside a workspace. */
function holdsAppData({ rules }: RuleSet, folder: string, { beyondWorkspaces = false } = {}): boolean {
  const spellings = new Set([folder, withoutEscapes(folder)])
  return rules.some(
    (rule) => rule.appData && !(beyondWorkspaces && rule.workspaceData) && [...spellings].some((spelled) => isAtOrIn(spelled, rule.path)),
  )
}

/** Whether this account could change a path even if the person agreed. For a new path, the closest existing folder decides. */
export const accountCanWrite = (hostPath: string): boolean => writeBlock(hostPath) === undefined

/** What keeps this account from changing a path: it is the person's own but read-only, or only an administrator can change it. */
export function writeBlock(hostPath: string): 'own' | 'others' | undefined {
  let existing = hostPath
  while (!statsAt(existing) && path.dirname(existing) !== existing) existing = path.dirname(existing)
  try {
    accessSync(existing, constants.W_OK)
    return undefined
  } catch (error) {
    // On Windows, this only tells of the mark "Read-only", which anybody can remove who may change the file.
    const isOwn = process.platform === 'win32' || statsAt(existing)?.uid === process.getuid?.()
    return isOwn && codeOf(error) !== 'EROFS' ? 'own' : 'others'
  }
}
