import { lstatSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { atPlace, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { placeByLinks } from './host-paths.ts'
import { chatRules } from '../rules/folder-rules.ts'
import { reachOf } from '../rules/reach.ts'

/** Longer than it takes from what a window shows to the person's press. A link's inode changes whenever it is made, moved or swapped. */
const SEEN_AFTER_MS = 10_000

/**
 * Works on a thing where the person sees it. Agents write in the same folders, and can swap one for a link just as the person acts: a link
 * on the way that came only now is not followed, and none leads to what is closed to agents for good, such as what runs at log-in.
 */
export function atPersonsPlace<Answer>(
  hostPath: string,
  work: (place: Place) => Promise<Answer>,
  { follow = false } = {},
): Promise<Answer> {
  const judge = (real: string) => {
    if (path.dirname(real) === path.dirname(hostPath) || !hasWorkspaceConfig()) return
    const rules = chatRules({ chatId: WINDOW_ID })
    const isClosed = (place: string) => reachOf(rules, place, 'write').level === 'never'
    const isSeen = (link: string) => !mayBeAgents(rules, link) || Date.now() - lstatSync(link).ctimeMs > SEEN_AFTER_MS
    if (real === placeByLinks(hostPath, isSeen, follow) && (!isClosed(real) || isClosed(hostPath))) return
    throw withCode('EACCES', `a link leads ${hostPath} elsewhere`)
  }
  return atPlace(hostPath, { follow, judge }, work)
}

/** Where a folder really is into which the person puts something. */
export const personsFolder = (folder: string): Promise<string> =>
  atPersonsPlace(path.join(folder, 'new'), async (place) => place.folder.real)

/** Writes what the person saves to where they chose. */
export const saveForPerson = (file: string, content: string | Uint8Array): Promise<void> =>
  atPersonsPlace(file, ({ at }) => writeFile(at, content), { follow: true })

/** Whether any chat can put something where the link is. */
function mayBeAgents(rules: RuleSet, link: string): boolean {
  const folder = path.dirname(link)
  return reachOf(rules, folder, 'write').level === 'allow' || (rules.changeable ?? []).some((each) => isAtOrIn(each, folder))
}
