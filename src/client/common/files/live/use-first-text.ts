import { useQuery } from '@tanstack/react-query'
import { useId } from 'react'
import { rpcClient } from '../../base/rpc/client.ts'
import { lastSaves } from './open-editors.ts'

/**
 * Reads the text with which an editor of a file begins. Each editor reads the file again, because what another one read may be outdated. From
 * then on, the editor follows the file itself, wherever it is moved.
 */
export function useFirstText(hostPath: string, { mostChars }: { mostChars?: number } = {}) {
  const editor = useId()
  const reading = rpcClient.files.read.queryOptions({
    input: { path: hostPath, isOpened: true, ...(mostChars !== undefined && { mostChars }) },
    queryKey: ['first-text', editor],
    gcTime: 0,
    refetchOnMount: 'always',
    refetchOnReconnect: false,
    refetchOnWindowFocus: false,
    staleTime: Infinity,
    structuralSharing: false,
  })
  return useQuery({
    ...reading,
    async queryFn(context) {
      await lastSaves(hostPath)
      return reading.queryFn(context)
    },
  })
}
