import { skipToken, useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import { useIsActiveTab } from '../../hooks/active-tab.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'
import { registerFilePull, type LiveSession } from './open-editors.ts'

const WATCH_INTERVAL_MS = 250

/**
 * Has an editor take in its file whenever that changes on disk, for as long as its tab is up. Coming back to the tab brings in all that
 * was missed. Answers when the file was last changed.
 */
export function usePullOnDiskChange(
  hostPath: string,
  session: Pick<LiveSession, 'pull'> | undefined,
  { enabled = true }: { enabled?: boolean } = {},
): number | undefined {
  const isWatched = useIsActiveTab() && enabled
  // Another file may take the place of one with the same time: every report counts, not only another time.
  const { data, dataUpdatedAt } = useQuery(
    liveOptions(rpcClient.files.live.info)({ input: isWatched ? { path: hostPath, intervalMs: WATCH_INTERVAL_MS } : skipToken }),
  )
  const modifiedAt = data?.modifiedAt
  useEffect(() => {
    if (isWatched && modifiedAt !== undefined) void session?.pull()
  }, [dataUpdatedAt, isWatched, modifiedAt, session])
  useEffect(() => session && registerFilePull(hostPath, session.pull), [hostPath, session])
  return modifiedAt
}
