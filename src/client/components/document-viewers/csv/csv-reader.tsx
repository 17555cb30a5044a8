import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { DataGrid } from '../../data-grid/data-grid.tsx'
import { FileLoading } from '../states/file-loading.tsx'
import { parseDelimited } from './parse-delimited.ts'

/** A table file where it is only looked at. A new version of the file is a new address, and starts a fresh grid. */
export function CsvReader({ filename, url }: { filename: string; url: string }) {
  const { data, error } = useQuery({
    queryKey: ['csv-file', url],
    placeholderData: keepPreviousData,
    retry: false,
    async queryFn({ signal }) {
      const response = await fetch(url, { signal })
      if (!response.ok) throw new Error(`Failed to load file: ${response.statusText}`)
      const { textToShow } = await import('../../../../shared/file-text.ts')
      return { text: textToShow(new Uint8Array(await response.arrayBuffer())), url }
    },
  })
  if (error) throw error
  return data ? <CsvGrid filename={filename} key={data.url} text={data.text} /> : <FileLoading />
}

export function CsvGrid({ filename, text }: { filename: string; text: string }) {
  const table = useMemo(() => parseDelimited(filename, text), [filename, text])
  return <DataGrid {...table} />
}
