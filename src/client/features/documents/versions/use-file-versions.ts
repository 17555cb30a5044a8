import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import { isInVersionsFolder } from '@tesselwick/shared/versions-folder.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { nameOfPath } from '../../../../shared/host-path.ts'
import { useAgentSessionStatus } from '../../../common/chats/use-agent-session-status.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'

const { fileVersions } = rpcClient.workspace.chats
export type FileVersionHistory = NonNullable<Awaited<ReturnType<typeof fileVersions.call>>>
export type FileVersion = FileVersionHistory['versions'][number]

/** Calls `onEnd` each time the chat stops working, because a turn records its file versions when it ends. */
export function useOnTurnEnd(id: ChatId, onEnd: () => void): void {
  const { isChatRunning } = useAgentSessionStatus({ id })
  const wasRunning = useRef(isChatRunning)
  useEffect(() => {
    const hasEnded = wasRunning.current && !isChatRunning
    wasRunning.current = isChatRunning
    if (hasEnded) onEnd()
  })
}

/** All versions that the chat has kept of a file. The path may also be that of a kept copy. */
export function useFileVersions(chatId: ChatId, path: string) {
  const query = useQuery(fileVersions.queryOptions({ input: { id: chatId, path }, staleTime: 0 }))
  const { refetch } = query
  useOnTurnEnd(chatId, () => void refetch({ cancelRefetch: false }))
  return query
}

/** The file's name and version number, if the path is a kept copy. Any other path makes no request. */
export function useVersionNamed(chatId: ChatId | undefined, path = ''): { name: string; number: number } | undefined {
  const input = chatId && isInVersionsFolder(path) ? { id: chatId, path } : skipToken
  const { data } = useQuery(fileVersions.queryOptions({ input }))
  return data?.viewing && { name: nameOfPath(data.file), number: data.viewing.number }
}

/** Shows a file in a pane, or a copy of it on top. */
export type OnOpenVersion = (file: string, copy?: string) => void

/** Returns a function that opens one of a file's versions. The current version opens the file itself. */
export function useOpenVersion(chatId: ChatId, history: FileVersionHistory | null | undefined, onOpen: OnOpenVersion) {
  const client = useQueryClient()
  return (version: FileVersion) => {
    if (!history) return
    const { copy, now } = version
    if (now || copy === undefined) return onOpen(history.file)
    // Filled in ahead, so that the row appears together with the copy.
    client.setQueryData(fileVersions.queryKey({ input: { id: chatId, path: copy } }), { ...history, viewing: version })
    onOpen(history.file, copy)
  }
}
