import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { normalizeChatFilePath } from '@tesselwick/shared/chat-file-hrefs.ts'
import { workspaceLayout } from '../../files/workspace-layout.ts'
import type { ChatId } from '../../ids/folder-name.ts'
import { workspaceHostPath } from '../../records/format/workspace-paths.ts'
import { getWorkspaceConfig } from '../../workspace-config.ts'
import { readChatFolderMoves } from './chat-folder-moves.ts'
import type { ChatPathServices, ToldEnvironment } from './path-services.ts'
import { inThisWorkspace, relativeWithin, type MovedFolder, type PathHistory, type Writer } from './path-history.ts'

/**
 * Collects what the chat's history says about where its files used to be. This requires reading all of the chat's sessions, so it is
 * skipped unless it could change the result for one of `filePaths`.
 */
export async function chatHistoryPaths(
  chatId: ChatId | undefined,
  filePaths: readonly string[],
  { filesFolder, hostPathOf, shellPath, toldEnvironments }: ChatPathServices,
): Promise<PathHistory> {
  const { rootDir } = getWorkspaceConfig()
  const [here, home] = [shellPath(rootDir), shellPath(homedir())]
  const chatsFolder = `${here}/Chats`
  const isPast = (given: string) => {
    const kept = workspaceHostPath(given, rootDir)
    const found = kept === null ? given : shellPath(kept)
    if (!found.startsWith('/')) return false
    if (relativeWithin(chatsFolder, found) !== undefined) return true
    if (kept !== null || relativeWithin(here, found) !== undefined) return false
    // The workspace may have been elsewhere in the same home folder.
    return relativeWithin(home, found) === undefined || !existsSync(hostPathOf(found))
  }
  if (!chatId || !filePaths.some((given) => isPast(shellPath(given.trim())))) return { here, home, writers: [] }

  const { copied, told } = await toldEnvironments(chatId)
  const writers = writersIn([...told, ...(copied?.told ?? [])]).filter((writer) => writer.root !== here || writer.home !== home)
  const moves = readChatFolderMoves(workspaceLayout(rootDir).devicesDir)
  if (!moves.size) return { here, home, writers }

  // A chat's folder was renamed when its first turn settled the title. Files of that turn are recorded under the old name.
  const namesTold = (environments: readonly ToldEnvironment[]) =>
    environments
      .flatMap(({ outputFolder }) => (outputFolder ? inThisWorkspace(outputFolder, { here, writers }) : []))
      .filter((folder) => /^\/[^/]+$/.test(relativeWithin(chatsFolder, folder) ?? ''))
  const moved = Array.from(moves.values(), ({ chat, from, to }): MovedFolder => {
    const earlier = chat === undefined ? [] : chat === chatId ? namesTold(told) : chat === copied?.chat ? namesTold(copied.told) : []
    return {
      ...(chat && { chat }),
      from: Array.from(new Set([`${chatsFolder}/${from}`, ...earlier])),
      to: `${shellPath(filesFolder)}/${to}`,
    }
  })
  return { here, home, writers, moved }
}

function writersIn(environments: readonly ToldEnvironment[]): Writer[] {
  const writers = environments.map(({ computer = 'another computer', home = '', root = '' }) => ({
    computer,
    // On Windows, the home folder includes the drive.
    home: normalizeChatFilePath(home),
    root,
  }))
  return Array.from(new Map(writers.filter(({ home, root }) => home || root).map((writer) => [JSON.stringify(writer), writer])).values())
}
