import { keepPreviousData, useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { HeldView } from './held-view.tsx'

type WholeDocumentProps<Read> = {
  children: (document: Read) => ReactNode
  /** Selects an element that exists once the first page is drawn. */
  drawn: string
  /** Separates the cached documents of one kind of view from those of another. */
  kind: string
  read: (url: string, signal: AbortSignal) => Promise<Read>
  url: string
}

/** Reads a whole document and then draws it. The next version has another address, and the current one stays until that is drawn. */
export function WholeDocument<Read>({ children, drawn, kind, read, url }: WholeDocumentProps<Read>) {
  const { data, error } = useQuery({
    queryKey: [kind, url],
    queryFn: async ({ signal }) => ({ document: await read(url, signal), url }),
    gcTime: 0,
    placeholderData: keepPreviousData,
    retry: false,
  })
  if (error) throw error
  return (
    <HeldView drawn={drawn}>
      {data ? (
        <HeldView drawn={drawn} key={data.url}>
          {children(data.document)}
        </HeldView>
      ) : (
        <FileLoading />
      )}
    </HeldView>
  )
}
