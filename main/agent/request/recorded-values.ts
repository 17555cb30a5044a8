import type { ToldApps, ToldFolder } from '@tesselwick/workspace/lib/session-message/data-parts/shared.ts'
import { thisDevice } from '@tesselwick/workspace/lib/files/open-places.ts'
import { chatGrants } from '../../permissions/grants/chat-grants.ts'
import { folderReach } from '../../permissions/grants/folder-reach.ts'
import { appsSource, skillsSource } from '../../base/turns/setup-sources.ts'

// The state of the person's setup as a session records it when it is told of everything, and as later messages
// compare it with what was told.

/** The folders that the person gave to the chat on this computer. */
export async function grantedFolders(chatId: string): Promise<ToldFolder[]> {
  const grants = chatGrants(chatId)
  const reach = await folderReach(chatId, grants)
  const paths = new Set(grants.filter(({ kind }) => kind !== 'file').map(({ path }) => path))
  const device = thisDevice()
  return Object.values(reach).flatMap(({ path }) => (paths.has(path) ? [{ device, path }] : []))
}

/** Nothing while no room knows of apps. */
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

/** The fingerprint of each of the workspace's skills by `skill:<name>`; nothing while no room knows of skills. */
export async function currentSkills(): Promise<Record<string, string> | undefined> {
  const skills = await skillsSource()?.workspaceSkills()
  return skills && Object.fromEntries(Object.entries(skills).map(([name, fingerprint]) => [`skill:${name}`, fingerprint]))
}
