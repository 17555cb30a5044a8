import { useQuery } from '@tanstack/react-query'
import { rpcClient } from '../../rpc/client.ts'
import type { Volume } from './crumbs.ts'

/** The disks and cloud folders of this computer, or nothing until they are known. */
export function useComputerVolumes(): readonly Volume[] | undefined {
  const { data } = useQuery({ ...rpcClient.workspace.computer.places.queryOptions(), staleTime: Number.POSITIVE_INFINITY })
  return data?.volumes
}
