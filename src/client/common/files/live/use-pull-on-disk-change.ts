import { skipToken, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { useIsActiveTab } from '../../../kit/hooks/active-tab.ts'
import { liveOptions, rpcClient } from '../../base/rpc/client.ts'
import { registerFileFlush, registerFilePull, type LiveSession } from './open-editors.ts'

const WATCH_INTERVAL_MS = 250

/**
 * Updates an editor whenever its file changes on disk, while its tab is active. When the person comes back to the tab, it catches up. Others
 * who need the file can have the editor save.
 * Returns when the file was last changed.
 */
export function usePullOnDiskChange(
  hostPath: string,
  session: (Pick<LiveSession, 'pull'> & { flush?: () => Promise<unknown> }) | undefined,
  { enabled = true }: { enabled?: boolean } = {},
): number | undefined {
  const isWatched = useIsActiveTab() && enabled
  // Another file with the same modification time may have replaced this one. So pull after every report, even if the time is the same.
  const { data, dataUpdatedAt } = useQuery(
    liveOptions(rpcClient.files.live.info)({ input: isWatched ? { path: hostPath, intervalMs: WATCH_INTERVAL_MS } : skipToken }),
  )
  const modifiedAt = data?.modifiedAt
  const isReadable = modifiedAt !== undefined && data?.trouble === undefined
  useEffect(() => {
    if (isWatched && isReadable) void session?.pull()
  }, [dataUpdatedAt, isReadable, isWatched, session])
  useEffect(() => session && registerFilePull(hostPath, session.pull), [hostPath, session])
  useEffect(() => session?.flush && registerFileFlush(hostPath, session.flush), [hostPath, session])
  return modifiedAt
}
