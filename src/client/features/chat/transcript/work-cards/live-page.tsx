import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { getComputerFileUrl } from '../../../../../shared/app-files.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { PageFrames } from './page-frames.tsx'

type LivePageProps = {
  isWriting: boolean
  path: string
  /** The file's location on this computer, once it is known. */
  place?: string | undefined
  source?: string | undefined
  /** When the file was last saved. */
  version?: number | undefined
}
type PageFile = Pick<LivePageProps, 'path' | 'place'>

/** Calls may name the same file by different paths: a write by the path that was requested, a shell command by the location on disk. */
const isSameFile = (one: PageFile, other: PageFile) =>
  one.place !== undefined && other.place !== undefined ? one.place === other.place : one.path === other.path

export function LivePage({ isWriting, path, place, source, version }: LivePageProps) {
  const [drawn, setDrawn] = useState({ count: 0, path, place })
  if (!isSameFile(drawn, { path, place })) setDrawn({ count: drawn.count + 1, path, place })
  else if (drawn.path !== path || (drawn.place === undefined && place !== undefined))
    setDrawn({ ...drawn, path, place: place ?? drawn.place })
  const address =
    !isWriting && place !== undefined ? getComputerFileUrl({ hostPath: place, ...(version !== undefined && { version }) }) : ''
  const { data: file } = useQuery({
    queryKey: ['written-page', address],
    queryFn: async ({ signal }) => {
      const response = await fetch(address, { signal })
      if (!response.ok) throw new Error(`The page could not be read: ${response.status}`)
      return response.text()
    },
    enabled: address !== '',
    refetchOnWindowFocus: false,
    retry: false,
  })
  const { data: foundation = '', isPending } = useQuery({
    ...rpcClient.files.pageFoundation.queryOptions(),
    retry: false,
    staleTime: Infinity,
  })
  // Wait for the foundation: it belongs at the top of a page, and can't be added once the page is drawn.
  if (isPending) return null
  return <PageFrames file={file} foundation={foundation} isWriting={isWriting} key={drawn.count} source={source} />
}
