import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { DataGrid, type DataGridProps } from '../../data-grid/data-grid.tsx'
import { useGridAsk } from '../asks/use-grid-ask.ts'
import { FileLoading } from '../states/file-loading.tsx'
import { parseDelimited } from './parse-delimited.ts'
import { parseJsonLines } from './parse-json-lines.ts'

/** A table file where it is only looked at. A new version of the file is a new address, and starts a fresh grid. */
export function CsvReader({ filename, url }: { filename: string; url: string }) {
  const data = useTableText(url)
  return data ? <CsvGrid filename={filename} key={data.url} text={data.text} /> : <FileLoading />
}

export const CsvGrid = ({ filename, text }: { filename: string; text: string }) => (
  <ParsedGrid parse={(given) => parseDelimited(filename, given)} text={text} />
)

/** A file with a JSON value on each line. */
export function JsonLinesReader({ url }: { url: string }) {
  const data = useTableText(url)
  return data ? <ParsedGrid key={data.url} parse={parseJsonLines} text={data.text} /> : <FileLoading />
}

function ParsedGrid({ parse, text }: { parse: (text: string) => Pick<DataGridProps, 'columns' | 'rows'>; text: string }) {
  // oxlint-disable-next-line react/exhaustive-deps -- A grid has one way to read its text.
  const table = useMemo(() => parse(text), [text])
  const ask = useGridAsk()
  return <DataGrid {...table} {...(ask && { onAsk: (block, anchor) => ask(table, block, anchor) })} />
}

function useTableText(url: string) {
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
  return data
}
