import { existsSync, lstatSync } from 'node:fs'
import path from 'node:path'
import { atPlace, type Place } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { WINDOW_ID } from '@tesselwick/workspace/lib/ids/window-id.ts'
import { mkdir, writeFile } from '@tesselwick/workspace/lib/files/held-calls.ts'
import { keepLatest } from '../../../src/shared/keep-latest.ts'
import { announcePersonsFile } from '../../base/files/persons-files.ts'
import { hasWorkspaceConfig } from '../../base/workspace-config.ts'
import { mayBeAgentsLink } from './agents-places.ts'
import { placeByLinks } from './host-paths.ts'
import { chatRules } from '../rules/folder-rules.ts'
import { reachOf } from '../rules/reach.ts'

/**
 * Works on a thing at the place where the person sees it. Agents write in the same folders, and could swap a folder for a link just before
 * the person acts. So links are followed only if no agent could have made them, if they lead to where agents may write anyway, or if the
 * window has shown to the person what is there. None may lead to what agents can never change, such as files that run at login.
 */
export const atPersonsPlace = <Answer>(
  hostPath: string,
  work: (place: Place) => Promise<Answer>,
  { follow = false } = {},
): Promise<Answer> =>
  // The links on the way are only read. What counts is where they lead.
  atPlace(hostPath, { follow, judge: () => {} }, (place) => {
    judgeLed(path.resolve(hostPath), place.real, follow)
    return work(place)
  })

function judgeLed(hostPath: string, real: string, follow: boolean): void {
  if (real === hostPath || !hasWorkspaceConfig()) return
  const rules = chatRules({ chatId: WINDOW_ID })
  const level = (place: string) => reachOf(rules, place, 'write').level
  if (level(real) === 'allow') return
  const isMeant = wasShown(hostPath, real) || real === placeByLinks(hostPath, (link) => !mayBeAgentsLink(link), follow)
  if (isMeant && (level(real) !== 'never' || level(hostPath) === 'never')) return
  throw Object.assign(new Error(`A link leads “${path.basename(hostPath)}” somewhere else. Open it again, then try once more.`), {
    code: 'ELOOP',
  })
}

/** Where the paths led that the window has shown, if links are on the way. */
const shown = new Map<string, string>()
const MOST_SHOWN = 1000

/** Call this when the window shows the person a folder or file that they opened, with its real path. */
export function noteShown(hostPath: string, real: string): void {
  if (real === hostPath) shown.delete(hostPath)
  else keepLatest(shown, hostPath, real, MOST_SHOWN)
}

/** Whether the person has seen this place under the path, or a folder around it. */
function wasShown(hostPath: string, real: string): boolean {
  const led = shown.get(hostPath)
  if (led !== undefined) return led === real
  const around = path.dirname(hostPath)
  return around !== hostPath && path.basename(hostPath) === path.basename(real) && wasShown(around, path.dirname(real))
}

/** The real path of a folder into which the person puts something. */
export const personsFolder = (folder: string): Promise<string> =>
  atPersonsPlace(path.join(folder, 'new'), async (place) => place.folder.real)

/** Makes a folder with those above it, unless it is there. The caller notices if that fails, as for a disk that was unplugged. */
export async function makePersonsFolder(folder: string): Promise<void> {
  if (existsSync(folder) || folder === path.dirname(folder)) return
  await makePersonsFolder(path.dirname(folder))
  await atPersonsPlace(folder, ({ at }) => mkdir(at)).catch(() => {})
}

/** Writes a file where the person chose to save it. */
export async function saveForPerson(file: string, content: string | Uint8Array): Promise<void> {
  const was = lstatSync(file, { throwIfNoEntry: false })
  await atPersonsPlace(file, ({ at }) => writeFile(at, content), { follow: true })
  announcePersonsFile({ at: file, saved: { bytes: Buffer.from(content), was } })
}
