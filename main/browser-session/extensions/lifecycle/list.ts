/*
 * Joins what the browser is running with the versions found on disk, matching them by id, and
 * describes one version for each id. The caller passes in both sources along with lookups for
 * agreed access and connections, so no state is kept here between calls. The descriptions are made
 * concurrently, and ids with nothing to show are dropped at the end.
 */
import type { Extension } from '@tesselwick/desktop/types/extensions.ts'
import type { ExtensionConnection, ExtensionDesktopApp, ListedExtension } from '../../../../src/shared/browser/extensions.ts'
import { DEBUGGER_REFUSED, wantsDebugger, type Access } from '../versions/access.ts'
import { chooseVersion } from '../versions/choose-version.ts'
import { describeVersion } from '../versions/describe.ts'
import type { ExtensionVersion } from '../versions/version.ts'

type Known = {
  running: readonly Extension[]
  installs: ReadonlyMap<string, readonly ExtensionVersion[]>
  unpinned: readonly string[]
  requiredAccess: (id: string) => Access
  connectionOf: (id: string) => ExtensionConnection
  desktopAppOf: (id: string) => ExtensionDesktopApp | null
}

/** The extensions that windows show, running ones first. Leaves out those that neither run nor may run. */
export async function listExtensions(known: Known): Promise<ListedExtension[]> {
  // A set keeps the order of first insertion: with b running and a and b installed, the result is
  // b, a.
  const ids = new Set([...known.running.map(({ id }) => id), ...known.installs.keys()])
  const listed = await Promise.all(Array.from(ids, (id) => listOne(id, known)))
  return listed.filter((extension) => extension !== undefined)
}

async function listOne(id: string, known: Known): Promise<ListedExtension | undefined> {
  const running = known.running.find((extension) => extension.id === id)
  const versions = known.installs.get(id) ?? []
  const { awaiting, loadable } = chooseVersion(versions, known.requiredAccess(id))
  // One that may not run at all stays in the list and says why.
  const refused = versions.find(({ manifest }) => wantsDebugger(manifest))
  // A running extension is matched by folder, because a newer version may already be on disk
  // waiting to be applied.
  const shown = running ? versions.find(({ path }) => path === running.folder) : (loadable ?? refused)
  // A running extension without a matching folder is still listed, with the browser's name for it
  // but no icon and an empty description.
  if (!running && !shown) return undefined
  const described = shown ? await describeVersion(shown) : { name: '', description: '', icon: null }
  return {
    id,
    name: running?.name ?? described.name,
    description: described.description,
    icon: described.icon,
    enabled: running !== undefined,
    version: running?.version ?? shown?.version ?? '',
    pinned: !known.unpinned.includes(id),
    update: awaiting && { version: awaiting.version.version, lines: awaiting.lines },
    refusal: !running && shown && shown === refused ? DEBUGGER_REFUSED : null,
    connection: known.connectionOf(id),
    desktopApp: known.desktopAppOf(id),
  }
}
