import { lstatSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import type { RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { atPlace, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { withCode } from '@tesselwick/workspace/lib/files/own-file.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { announcePersonsFile } from '../../base/files/persons-files.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { placeByLinks } from './host-paths.ts'
import { chatRules } from '../rules/folder-rules.ts'
import { reachOf } from '../rules/reach.ts'

/**
 * A link older than this was there when the person looked at the window. A link's ctime changes whenever it is created, moved or replaced.
 */
const SEEN_AFTER_MS = 10_000

/**
 * Works on a thing at the place where the person sees it. Agents write in the same folders, and could swap a folder for a link just as the
 * person acts. So links that have only just appeared are not followed, and no link may lead to what agents can never change, such as files
 * that run at login.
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

/** The real path of a folder into which the person puts something. */
export const personsFolder = (folder: string): Promise<string> =>
  atPersonsPlace(path.join(folder, 'new'), async (place) => place.folder.real)

/** Writes a file where the person chose to save it. */
export async function saveForPerson(file: string, content: string | Uint8Array): Promise<void> {
  const was = lstatSync(file, { throwIfNoEntry: false })
  await atPersonsPlace(file, ({ at }) => writeFile(at, content), { follow: true })
  announcePersonsFile({ at: file, saved: { bytes: Buffer.from(content), was } })
}

/** Whether any chat could have created the link. */
function mayBeAgents(rules: RuleSet, link: string): boolean {
  const folder = path.dirname(link)
  return reachOf(rules, folder, 'write').level === 'allow' || (rules.changeable ?? []).some((each) => isAtOrIn(each, folder))
}
