import { keepPreviousData, useQuery } from '@tanstack/react-query'
import type { ReactNode } from 'react'
import { FileLoading } from './file-loading.tsx'
import { HeldView } from './held-view.tsx'

type WholeDocumentProps<Read> = {
  children: (document: Read) => ReactNode
  /** Selects what the view holds once its first page is drawn. */
  drawn: string
  /** Keeps what is read for one kind of view from what is read for another. */
  kind: string
  read: (url: string, signal: AbortSignal) => Promise<Read>
  url: string
}

/** A document that is read whole and then drawn. Its next version has another address; the one shown stays until that is drawn. */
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
