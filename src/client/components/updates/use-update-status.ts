import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { UpdateStatus } from '../../../shared/updates.ts'
import { liveOptions, rpcClient } from '../../rpc/client.ts'

/** Where an update of the app stands, as it changes; undefined until the first answer. */
export const useUpdateStatus = () => useQuery(liveOptions(rpcClient.updates.live.status)()).data

/** A build that was ready stays ready through these: they tell of a check, or of its own install. */
const LEAVES_STAGED: ReadonlySet<UpdateStatus['type'] | undefined> = new Set(['canceled', 'checking', 'error', 'installing'])

function leaves(status: UpdateStatus | undefined, staged: { version?: string }): boolean {
  if (status?.type === 'not-available') return !status.notifyUser
  return status?.type === 'available' ? status.version === staged.version : LEAVES_STAGED.has(status?.type)
}

/** The build that is ready to install, for as long as it is. */
export function useStagedBuild(status: UpdateStatus | undefined): { version?: string } | undefined {
  const [staged, setStaged] = useState<{ version?: string }>()
  if (status?.type === 'downloaded') {
    if (!staged || staged.version !== status.version) setStaged({ version: status.version })
    return { version: status.version }
  }
  if (!staged || leaves(status, staged)) return staged
  setStaged(undefined)
  return undefined
}
