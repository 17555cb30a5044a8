import { useQuery } from '@tanstack/react-query'
import { expandHomePath } from '@tesselwick/shared/expand-home-path.ts'
import type { ChatListRow } from '@tesselwick/workspace/lib/chat-list/rows/chat-list-row.ts'
import { useCallback } from 'react'
import { api } from '../../base/bridge-api.ts'
import { chatListOptions } from '../../chats/chat-list-options.ts'
import { useComputerPlaces } from '../folders/computer-places.ts'
import { chatFolderOf, type Volume } from './crumbs.ts'

/** The disks and cloud folders of this computer. Undefined until they are known. */
export const useComputerVolumes = (): readonly Volume[] | undefined => useComputerPlaces()?.volumes

/** These, and the chat's folder if `path` leads into one. Its own name is an id, so it is named after the chat. */
export function useVolumesAround(path: string): readonly Volume[] | undefined {
  const { chatFolders, volumes } = useComputerPlaces() ?? {}
  const chat = chatFolderOf(expandHomePath(path, api?.homeDir), chatFolders)
  const id = chat?.id
  const select = useCallback((rows: readonly ChatListRow[]) => rows.find((row) => row.id === id)?.title ?? 'An earlier chat', [id])
  const { data: name } = useQuery({ ...chatListOptions, enabled: id !== undefined, select })
  return chat && name !== undefined ? [...(volumes ?? []), { kind: 'chat', name, path: chat.path }] : volumes
}
