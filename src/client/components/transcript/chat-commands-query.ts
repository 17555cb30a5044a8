import { useIsFetching, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo, useState } from 'react'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { inTheirPlaces, type ChatCommand } from './chat-commands.ts'

const { backgroundProcesses } = rpcClient.workspace.chats
const NONE: never[] = []

/** What a task, or a whole chat with its tasks, left running. */
export function useTaskBackgroundProcesses(chatId: string | undefined, sessionId?: string) {
  const client = useQueryClient()
  const isAsked = chatId !== undefined
  const { data = NONE } = useQuery(
    backgroundProcesses.list.queryOptions({ input: { id: chatId ?? '', ...(sessionId && { sessionId }) }, enabled: isAsked }),
  )
  const { data: change } = useQuery(liveOptions(backgroundProcesses.events.changed)({ input: { id: chatId ?? '' }, enabled: isAsked }))
  const revision = change?.revision
  useEffect(() => {
    // Those that ended are read again with those that run.
    if (revision !== undefined) void client.invalidateQueries({ queryKey: backgroundProcesses.key(), predicate: isNoStream })
  }, [client, revision])
  return data
}

/** The news itself streams: reading it anew would only tell once more what is known. */
const isNoStream = ({ queryKey }: { queryKey: readonly unknown[] }) => !JSON.stringify(queryKey[0]).includes('"events"')

/** Every command that a chat and its tasks started and that is still known of, the oldest first. */
export function useChatCommands(chatId: string | undefined): ChatCommand[] {
  const running = useTaskBackgroundProcesses(chatId)
  const { data: ended } = useQuery(backgroundProcesses.ended.queryOptions({ input: { id: chatId ?? '' }, enabled: chatId !== undefined }))
  const known = useMemo(() => inTheirPlaces(running, ended), [ended, running])
  // One that has just ended is in neither list until both were read again.
  const isReading = useIsFetching({ queryKey: backgroundProcesses.key(), predicate: isNoStream }) > 0
  const [settled, setSettled] = useState(known)
  if (!isReading && settled !== known) setSettled(known)
  return isReading && settled.length ? settled : known
}
