import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { getComputerFileUrl } from '../../../shared/app-files.ts'
import { listedVersion } from './folders/computer-folder.ts'
import { liveOptions, rpcClient } from '../base/rpc/client.ts'
import { useIsActiveTab } from '../../kit/hooks/active-tab.ts'

/** What is known about the watched file: undefined at first, null if it doesn't exist. */
const useFileFacts = (hostPath: string | undefined) =>
  useQuery(liveOptions(rpcClient.files.live.info)({ input: hostPath === undefined ? skipToken : { path: hostPath } })).data

/**
 * The address at which a page can read a file of this computer. It changes with the file's version. In a background tab it stays the same,
 * so that nothing is loaded that nobody sees. It also stays when the file is deleted or its disk doesn't answer, since what was loaded may be
 * all that is left.
 */
export function useWatchedFileUrl(hostPath: string | undefined): string | undefined {
  const client = useQueryClient()
  const facts = useFileFacts(hostPath)
  const isUp = useIsActiveTab()
  let now: string | undefined
  if (hostPath !== undefined) {
    // Both are the same, so a file that is opened from its folder is only loaded once.
    const version = facts === undefined ? listedVersion(client, hostPath) : facts?.version
    now = getComputerFileUrl({ hostPath, version })
  }
  const [shown, setShown] = useState<string>()
  const isUnknown = facts !== undefined && facts?.version === undefined
  const isKept = !isUp || (isUnknown && shown?.split('?')[0] === now)
  if (!isKept && shown !== now) setShown(now)
  return isKept ? shown : now
}

/** Whether there is no file at the path: it was moved or deleted, or never existed. Undefined until this is known. */
export function useWatchedFileGone(hostPath: string | undefined): boolean | undefined {
  const facts = useFileFacts(hostPath)
  return facts === null ? true : facts?.version === undefined ? undefined : false
}

/** Why the file can't be looked at right now, as the second half of a sentence. It may still be there. */
export const useWatchedFileTrouble = (hostPath: string | undefined): string | undefined => useFileFacts(hostPath)?.trouble
