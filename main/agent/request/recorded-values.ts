import type { ToldApps, ToldFolder } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { chatGrants } from '../../permissions/grants/chat-grants.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { appsSource, skillsSource } from '../../base/turns/setup-sources.ts'

// The state of the person's setup, recorded with a baseline and compared with later messages.

/** Returns the folders that the person opened to the chat on this computer. */
export async function grantedFolders(chatId: string): Promise<ToldFolder[]> {
  const grants = chatGrants(chatId)
  const reach = await folderReach(chatId, grants)
  const paths = new Set(grants.filter(({ kind }) => kind !== 'file').map(({ path }) => path))
  const device = thisDevice()
  return Object.values(reach).flatMap(({ path }) => (paths.has(path) ? [{ device, path }] : []))
}

/** Returns nothing if there is no apps room. */
export async function currentChatApps(): Promise<ToldApps | undefined> {
  const listed = await appsSource()?.listApps()
  const device = thisDevice()
  return (
    listed &&
    Object.fromEntries(
      listed.apps.map(({ fingerprint, isConnected, name, slug, type, url }) => [
        slug,
        { connected: isConnected, device, fingerprint, name, ...(type === 'web' && url !== undefined && { web: url }) },
      ]),
    )
  )
}

/** Returns the fingerprint of each workspace skill by `skill:<name>`, or undefined if there is no skills room. */
export async function currentSkills(): Promise<Record<string, string> | undefined> {
  const skills = await skillsSource()?.workspaceSkills()
  return skills && Object.fromEntries(Object.entries(skills).map(([name, fingerprint]) => [`skill:${name}`, fingerprint]))
}
