import { keepPreviousData, useQuery } from '@tanstack/react-query'
import { Fragment, useMemo } from 'react'
import { DataGrid, type DataGridProps } from '../../../../kit/data-grid/data-grid.tsx'
import type { RowStore } from '../../../../kit/data-grid/row-store.ts'
import { showError } from '../../../../kit/ui/toast/index.ts'
import { useAskSelection } from '../comments/comment-selection-context.ts'
import { useGridComment } from '../comments/use-grid-comment.ts'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { cutText, readFile, decodedText } from '../text/text-of.ts'
import { GLANCE_CHARS, HowItBegins } from '../text/use-file-text.tsx'
import type { LargeFile } from './large-table-worker.ts'
import { parseDelimited } from './parse-delimited.ts'
import { parseJsonLines } from './parse-json-lines.ts'
import { useLargeTable } from './use-large-table.ts'

/** About half a million rows. With more, the app would run out of memory. */
const MOST_CHARS = 32 * 1024 * 1024
/** Larger files would freeze the window while it parses them. */
const LARGE_BYTES = 1024 * 1024

type TableReaderProps = {
  /** Reads only the first lines of a very long file. */
  isGlance: boolean
  url: string
}

/** Shows a table file read-only. */
export const CsvReader = (reader: TableReaderProps & { filename: string }) => <TableReader {...reader} />

/** Shows a file with a JSON value on each line. */
export const JsonLinesReader = (reader: TableReaderProps) => <TableReader {...reader} />

/** Each version of the file has its own address, and gets a fresh grid. */
function TableReader({ filename, isGlance, url }: TableReaderProps & { filename?: string }) {
  const mostChars = isGlance ? GLANCE_CHARS : MOST_CHARS
  const { data, error } = useQuery({
    queryKey: ['csv-file', url, mostChars],
    placeholderData: keepPreviousData,
    retry: false,
    async queryFn({ signal }) {
      const response = await fetch(url, { signal })
      if (!response.ok) throw new Error(`Failed to load file: ${response.statusText}`)
      const file = await readFile(response, mostChars)
      const isLarge = !isGlance && file.bytes.size > LARGE_BYTES
      return isLarge ? { large: { ...file, filename, mostChars }, url } : { ...cutText(await decodedText(file), mostChars), url }
    },
  })
  if (error) throw error
  if (!data) return <FileLoading />
  return (
    <Fragment key={data.url}>
      {data.large ? <LargeGrid file={data.large} /> : <CsvGrid filename={filename} isCut={data.isCut} text={data.text} />}
    </Fragment>
  )
}

function CsvGrid({ filename, isCut, text }: { filename: string | undefined; isCut: boolean; text: string }) {
  const table = useMemo(() => (filename === undefined ? parseJsonLines(text) : parseDelimited(filename, text)), [filename, text])
  const ask = useGridComment()
  return <ReadGrid {...table} isCut={isCut} {...(ask && { onAsk: (block, anchor) => ask(table, block, anchor) })} />
}

function LargeGrid({ file }: { file: LargeFile }) {
  const table = useLargeTable(file)
  const offers = useAskSelection()
  if (!table) return <FileLoading />
  const { columns, first, isCut, quote, store } = table
  const onAsk: RowStore['onAsk'] =
    offers &&
    ((block, reference) =>
      void quote(block).then(
        ({ label, text }) => offers.ask({ location: label, quote: Promise.resolve(text), reference }),
        (cause: unknown) => showError('Couldn’t read the cells', { cause }),
      ))
  return <ReadGrid columns={columns} isCut={isCut} rows={first} store={{ ...store, onAsk }} />
}

function ReadGrid({ isCut, ...grid }: DataGridProps & { isCut: boolean }) {
  if (!isCut) return <DataGrid {...grid} />
  return (
    <div className="flex size-full flex-col">
      <HowItBegins />
      <div className="relative min-h-0 flex-1">
        <DataGrid {...grid} />
      </div>
    </div>
  )
}
