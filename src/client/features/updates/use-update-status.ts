import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import type { UpdateStatus } from '../../../shared/updates.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'

/** The status of an app update, kept up to date. Undefined until it is known. */
export const useUpdateStatus = () => useQuery(liveOptions(rpcClient.updates.live.status)()).data

/** A downloaded build stays ready during these states, because they belong to another check or to its own installation. */
const LEAVES_STAGED: ReadonlySet<UpdateStatus['type'] | undefined> = new Set(['canceled', 'checking', 'error', 'installing'])

function leaves(status: UpdateStatus | undefined, staged: { version?: string }): boolean {
  if (status?.type === 'not-available') return !status.notifyUser
  return status?.type === 'available' ? status.version === staged.version : LEAVES_STAGED.has(status?.type)
}

/** The build that is ready to install, if there is one. */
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
