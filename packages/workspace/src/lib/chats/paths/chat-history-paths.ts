import { workspaceLayout } from '../../files/workspace-layout.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { workspaceHostPath } from '../../records/format/workspace-paths.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { readChatFolderMoves } from './chat-folder-moves.ts'
import type { ChatPathServices, ToldEnvironment } from './path-services.ts'
import { inThisWorkspace, relativeWithin, type MovedFolder, type PathHistory } from './path-history.ts'

/**
 * Collects what the chat's history says about where its files used to be. This requires reading all of the chat's sessions, so it is
 * skipped unless it could change the result for one of `filePaths`.
 */
export async function chatHistoryPaths(
  chatId: ChatId | undefined,
  filePaths: readonly string[],
  { filesFolder, find, hostPathOf, shellPath, toldEnvironments }: ChatPathServices,
): Promise<PathHistory> {
  const { rootDir } = getWorkspaceConfig()
  const here = shellPath(rootDir)
  const chatsFolder = `${here}/Chats`
  const isPast = async (given: string) => {
    const kept = workspaceHostPath(given, rootDir)
    const found = kept === null ? given : shellPath(kept)
    if (!found.startsWith('/')) return false
    if (relativeWithin(chatsFolder, found) !== undefined) return true
    if (kept !== null || relativeWithin(here, found) !== undefined) return false
    // The workspace may have been there, on this computer or another.
    return !(await find(hostPathOf(found)))
  }
  const arePast = chatId ? await Promise.all(filePaths.map((given) => isPast(shellPath(given.trim())))) : []
  if (!chatId || !arePast.includes(true)) return { here, roots: [] }

  const { copied, told } = await toldEnvironments(chatId)
  const roots = Array.from(new Set([...told, ...(copied?.told ?? [])].flatMap(({ root }) => (root && root !== here ? [root] : []))))
  const moves = readChatFolderMoves(workspaceLayout(rootDir).devicesDir)
  if (!moves.size) return { here, roots }

  // A chat's folder was renamed when its first turn settled the title. Files of that turn are recorded under the old name.
  const namesTold = (environments: readonly ToldEnvironment[]) =>
    environments
      .flatMap(({ outputFolder }) => (outputFolder ? inThisWorkspace(outputFolder, { here, roots }) : []))
      .filter((folder) => /^\/[^/]+$/.test(relativeWithin(chatsFolder, folder) ?? ''))
  const moved = Array.from(moves.values(), ({ chat, from, to }): MovedFolder => {
    const earlier = chat === undefined ? [] : chat === chatId ? namesTold(told) : chat === copied?.chat ? namesTold(copied.told) : []
    return {
      ...(chat && { chat }),
      from: Array.from(new Set([`${chatsFolder}/${from}`, ...earlier])),
      to: `${shellPath(filesFolder)}/${to}`,
    }
  })
  return { here, roots, moved }
}
