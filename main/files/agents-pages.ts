import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { PermissionSettings, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { chatTempsDirIn } from '@tesselwick/workspace/lib/files/open-places.ts'
import { getWorkspaceConfig, hasWorkspaceConfig } from '../base/workspace-config.ts'
import { agentsMayWrite } from '../permissions/places/agents-places.ts'
import { canonicalizeThroughMissing } from '../permissions/places/host-paths.ts'
import { outputFolderPath, projectsDir } from '../permissions/places/output-folder.ts'
import { rulesFor } from '../permissions/rules/folder-rules.ts'
import { reachOf } from '../permissions/rules/reach.ts'
import { readPermissionSettings } from '../permissions/settings.ts'

/** What a page may load, given who could have written it. Takes real paths. */
export type AgentsPage = {
  /** Whether the person has closed a file to all agents. */
  isClosed: (place: string) => boolean
  /** Whether the page may show a file: at least one of its writers may read it. */
  mayShow: (place: string) => boolean
  /** Whether its scripts may read a file: all of its writers may. */
  mayRead: (place: string) => boolean
}

/**
 * The limits of a page or script that agents can write, or could before. Undefined for one that only the person can have written. They apply
 * whoever opens the page.
 */
export function agentsPage(code: string): AgentsPage | undefined {
  if (!hasWorkspaceConfig()) return undefined
  const { workFoldersDir, workspaceMachineDir } = getWorkspaceConfig()
  // Only one chat writes here, and everything below such a page is that chat's too.
  if ([workFoldersDir, chatTempsDirIn(workspaceMachineDir)].some((own) => isAtOrIn(own, code))) return undefined
  const settings = readPermissionSettings()
  const { everybody, limits, others } = known.get(settings) ?? rulesOf(settings)
  if (limits.has(code)) return limits.get(code)
  // Whatever else a chat was given, it may read what everybody may.
  const mayWrite = (rules: RuleSet) => reachOf(rules, code, 'write').level === 'allow'
  const writers = mayWrite(everybody) ? [everybody] : others.flatMap(({ folders, rules }) => (folders.some(covers(code)) ? rules() : []))
  const found = limitsOf(code, everybody, writers.filter(mayWrite))
  limits.set(code, found)
  return found
}

const covers = (file: string) => (folder: string) => isAtOrIn(folder, file)

function limitsOf(code: string, everybody: RuleSet, writers: RuleSet[]): AgentsPage | undefined {
  const isClosed = (place: string) => reachOf(everybody, place, 'read').level === 'never'
  const mayRead = (place: string) => (rules: RuleSet) => reachOf(rules, place, 'read').level === 'allow'
  if (writers.length)
    return { isClosed, mayShow: (place) => writers.some(mayRead(place)), mayRead: (place) => writers.every(mayRead(place)) }
  // What an agent left in a folder must not read it after the person has closed it.
  return agentsMayWrite(code) ? { isClosed, mayShow: () => true, mayRead: (place) => !isClosed(place) } : undefined
}

type Known = {
  /** The rules of a chat that was given nothing of its own. */
  everybody: RuleSet
  /** The other rules under which a chat may work, with the real paths of what they open. */
  others: { folders: string[]; rules: () => RuleSet }[]
  limits: Map<string, AgentsPage | undefined>
}
/** For as long as the settings are the same. */
const known = new WeakMap<PermissionSettings, Known>()

function rulesOf(settings: PermissionSettings): Known {
  const extraAllows = [outputFolderPath(), projectsDir()]
  const chats = Object.values(settings.chats)
  const denials = chats.flatMap((chat) => chat.denials)
  const other = (given: { path: string }[], make: () => RuleSet) => {
    let made: RuleSet | undefined
    return { folders: given.map(({ path }) => canonicalizeThroughMissing(path) ?? path), rules: () => (made ??= make()) }
  }
  const found: Known = {
    everybody: rulesFor({ settings, extraAllows }),
    others: [
      ...chats.map((chat) => other(chat.grants, () => rulesFor({ settings, ...chat, extraAllows }))),
      // Any of the chats may be one of the project's.
      ...Object.values(settings.projects).map(({ folders }) =>
        other(folders, () => rulesFor({ settings, denials, extraAllows: [...extraAllows, ...folders.map(({ path }) => path)] })),
      ),
    ],
    limits: new Map(),
  }
  known.set(settings, found)
  return found
}
