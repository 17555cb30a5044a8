import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { Fragment, useMemo, type ReactNode } from 'react'
import { DataGrid, type DataGridProps } from '../../data-grid/data-grid.tsx'
import { useGridAsk } from '../asks/use-grid-ask.ts'
import { FileLoading } from '../states/file-loading.tsx'
import { GLANCE_CHARS, HowItBegins, textOf } from '../text/use-file-text.tsx'
import { parseDelimited } from './parse-delimited.ts'
import { parseJsonLines } from './parse-json-lines.ts'

/** Some half a million rows. Of more the window would run out of memory. */
const MOST_CHARS = 32 * 1024 * 1024

type TableReaderProps = {
  /** Of a very long file only the first lines are read. */
  isGlance: boolean
  url: string
}

/** A table file where it is only looked at. */
export const CsvReader = ({ filename, ...reader }: TableReaderProps & { filename: string }) => (
  <TableReader {...reader} draw={(text) => <CsvGrid filename={filename} text={text} />} />
)

const CsvGrid = ({ filename, text }: { filename: string; text: string }) => (
  <ParsedGrid parse={(given) => parseDelimited(filename, given)} text={text} />
)

/** A file with a JSON value on each line. */
export const JsonLinesReader = (reader: TableReaderProps) => (
  <TableReader {...reader} draw={(text) => <ParsedGrid parse={parseJsonLines} text={text} />} />
)

/** A new version of the file is a new address, and starts a fresh grid. */
function TableReader({ draw, isGlance, url }: TableReaderProps & { draw: (text: string) => ReactNode }) {
  const data = useTableText(url, isGlance ? GLANCE_CHARS : MOST_CHARS)
  if (!data) return <FileLoading />
  const grid = <Fragment key={data.url}>{draw(data.text)}</Fragment>
  if (!data.isCut) return grid
  return (
    <div className="flex size-full flex-col">
      <HowItBegins />
      <div className="relative min-h-0 flex-1">{grid}</div>
    </div>
  )
}

function ParsedGrid({ parse, text }: { parse: (text: string) => Pick<DataGridProps, 'columns' | 'rows'>; text: string }) {
  // oxlint-disable-next-line react/exhaustive-deps -- A grid has one way to read its text.
  const table = useMemo(() => parse(text), [text])
  const ask = useGridAsk()
  return <DataGrid {...table} {...(ask && { onAsk: (block, anchor) => ask(table, block, anchor) })} />
}

function useTableText(url: string, mostChars: number) {
  const { data, error } = useQuery({
    queryKey: ['csv-file', url, mostChars],
    placeholderData: keepPreviousData,
    retry: false,
    async queryFn({ signal }) {
      const response = await fetch(url, { signal })
      if (!response.ok) throw new Error(`Failed to load file: ${response.statusText}`)
      const text = await textOf(response, mostChars)
      const isCut = text.length > mostChars
      return { isCut, text: isCut ? text.slice(0, text.lastIndexOf('\n', mostChars) + 1 || mostChars) : text, url }
    },
  })
  if (error) throw error
  return data
}
