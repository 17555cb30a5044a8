import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { getComputerFileUrl } from '../../shared/app-files.ts'
import { listedModifiedAt } from '../lib/folders/computer-folder.ts'
import { liveOptions, rpcClient } from '../rpc/client.ts'
import { useIsActiveTab } from './active-tab.ts'

/** What the file's own watch answers: nothing yet, or null while no file is there. */
const useFileFacts = (hostPath: string | undefined) =>
  useQuery(liveOptions(rpcClient.files.live.info)({ input: hostPath === undefined ? skipToken : { path: hostPath } })).data

/**
 * Where a page reads a file of this computer, at the file's current version: the address changes with the file. In a tab behind another
 * it stays as it was, so that what nobody sees is not loaded, and so it does once the file has gone: what was read may be all that is left.
 */
export function useWatchedFileUrl(hostPath: string | undefined): string | undefined {
  const client = useQueryClient()
  const facts = useFileFacts(hostPath)
  const isUp = useIsActiveTab()
  let now: string | undefined
  if (hostPath !== undefined) {
    // Both tell the same time, so a file opened from its folder is loaded once.
    const version = facts === undefined ? listedModifiedAt(client, hostPath) : facts?.modifiedAt
    now = getComputerFileUrl({ hostPath, version })
  }
  const [shown, setShown] = useState<string>()
  const isKept = !isUp || (facts === null && shown?.split('?')[0] === now)
  if (!isKept && shown !== now) setShown(now)
  return isKept ? shown : now
}

/** Whether nothing is at the path: the file was moved or trashed since it was opened, or never was. */
export const useWatchedFileGone = (hostPath: string | undefined): boolean => useFileFacts(hostPath) === null
