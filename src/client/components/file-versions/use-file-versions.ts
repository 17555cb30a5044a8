import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import { isInVersionsFolder } from '@tesselwick/shared/versions-folder.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { nameOfPath } from '../../../shared/host-path.ts'
import { useAgentSessionStatus } from '../../hooks/use-agent-session-status.ts'
import { rpcClient } from '../../rpc/client.ts'

const { fileVersions } = rpcClient.workspace.chats
export type FileVersionHistory = NonNullable<Awaited<ReturnType<typeof fileVersions.call>>>
export type FileVersion = FileVersionHistory['versions'][number]

/** Calls `onEnd` each time the chat comes to rest: a turn writes down its versions as it ends. */
export function useOnTurnEnd(id: ChatId, onEnd: () => void): void {
  const { isChatRunning } = useAgentSessionStatus({ id })
  const wasRunning = useRef(isChatRunning)
  useEffect(() => {
    const hasEnded = wasRunning.current && !isChatRunning
    wasRunning.current = isChatRunning
    if (hasEnded) onEnd()
  })
}

/** Every version that the chat kept of a file, or of the file that a path is a copy of. */
export function useFileVersions(chatId: ChatId, path: string) {
  const query = useQuery(fileVersions.queryOptions({ input: { id: chatId, path }, staleTime: 0 }))
  const { refetch } = query
  useOnTurnEnd(chatId, () => void refetch({ cancelRefetch: false }))
  return query
}

/** The name of the file that a kept copy is of, and its number. Nothing is asked about any other path. */
export function useVersionNamed(chatId: ChatId | undefined, path = ''): { name: string; number: number } | undefined {
  const input = chatId && isInVersionsFolder(path) ? { id: chatId, path } : skipToken
  const { data } = useQuery(fileVersions.queryOptions({ input }))
  return data?.viewing && { name: nameOfPath(data.file), number: data.viewing.number }
}

/** Takes a pane to a file, or to the file with a copy drawn over it. */
export type OnOpenVersion = (file: string, copy?: string) => void

/** Opens one of a file's versions. The one that the file holds is the file itself. */
export function useOpenVersion(chatId: ChatId, history: FileVersionHistory | null | undefined, onOpen: OnOpenVersion) {
  const client = useQueryClient()
  return (version: FileVersion) => {
    if (!history) return
    const { copy, now } = version
    if (now || copy === undefined) return onOpen(history.file)
    // The row over the copy is there as soon as the copy is.
    client.setQueryData(fileVersions.queryKey({ input: { id: chatId, path: copy } }), { ...history, viewing: version })
    onOpen(history.file, copy)
  }
}
