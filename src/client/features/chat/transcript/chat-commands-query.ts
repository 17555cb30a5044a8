import { useIsFetching, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo, useState } from 'react'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { inTheirPlaces, type ChatCommand } from './chat-commands.ts'

const { backgroundProcesses } = rpcClient.workspace.chats
const NONE: never[] = []

/** The background commands of a task, or of a whole chat with its tasks. */
export function useTaskBackgroundProcesses(chatId: string | undefined, sessionId?: string) {
  const client = useQueryClient()
  const isAsked = chatId !== undefined
  const { data = NONE } = useQuery(
    backgroundProcesses.list.queryOptions({ input: { id: chatId ?? '', ...(sessionId && { sessionId }) }, enabled: isAsked }),
  )
  const { data: change } = useQuery(liveOptions(backgroundProcesses.events.changed)({ input: { id: chatId ?? '' }, enabled: isAsked }))
  const revision = change?.revision
  useEffect(() => {
    // Refresh the ended commands together with the running ones.
    if (revision !== undefined) void client.invalidateQueries({ queryKey: backgroundProcesses.key(), predicate: isNoStream })
  }, [client, revision])
  return data
}

/** Leaves out the event stream: refreshing it would only repeat known events. */
const isNoStream = ({ queryKey }: { queryKey: readonly unknown[] }) => !JSON.stringify(queryKey[0]).includes('"events"')

/** Every command of a chat and its tasks that is still known, oldest first. */
export function useChatCommands(chatId: string | undefined): ChatCommand[] {
  const running = useTaskBackgroundProcesses(chatId)
  const { data: ended } = useQuery(backgroundProcesses.ended.queryOptions({ input: { id: chatId ?? '' }, enabled: chatId !== undefined }))
  const known = useMemo(() => inTheirPlaces(running, ended), [ended, running])
  // A command that has just ended is in neither list until both have been read again, so keep the previous list meanwhile.
  const isReading = useIsFetching({ queryKey: backgroundProcesses.key(), predicate: isNoStream }) > 0
  const [settled, setSettled] = useState(known)
  if (!isReading && settled !== known) setSettled(known)
  return isReading && settled.length ? settled : known
}
