import { keepPreviousData, useIsFetching, useQuery, useQueryClient } from '@tanstack/react-query'
import { ChevronsUpDown, Table2 } from 'lucide-react'
import { useState } from 'react'
import { useWatchedFileUrl } from '../../../../common/files/use-watched-file-url.ts'
import type { DatabaseTable } from '../../../../../../main/files/databases/database-jobs.ts'
import { rpcClient } from '../../../../common/base/rpc/client.ts'
import { DataGrid, type GridAnchor } from '../../../../kit/data-grid/data-grid.tsx'
import type { GridBlock } from '../../../../kit/data-grid/types.ts'
import { Button } from '../../../../kit/ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../../../kit/ui/dropdown-menu.tsx'
import { useGridComment } from '../comments/use-grid-comment.ts'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { readTable, type TableContent } from './read-table.ts'

/** Shows a database's tables and views, one at a time and read-only. */
export function SqliteViewer({ hostPath, url }: { hostPath: string; url: string }) {
  // Programs may write the newest rows to a log beside the database.
  const newest = `${url} ${useWatchedFileUrl(`${hostPath}-wal`)}`
  const [version, setVersion] = useState(newest)
  const {
    data: tables,
    error,
    isFetching,
  } = useQuery({
    queryKey: ['database-tables', hostPath, version],
    queryFn: ({ signal }) => rpcClient.files.databases.tables.call({ path: hostPath }, { signal }),
    gcTime: 0,
    placeholderData: keepPreviousData,
    retry: false,
  })
  const [picked, pick] = useState<string>()
  const isReading = useIsFetching({ queryKey: ['database-table', hostPath] }) > 0
  // A database that changes faster than it can be read is still read to its end.
  if (newest !== version && !isFetching && !isReading) setVersion(newest)
  if (error) throw error
  if (!tables) return <FileLoading />
  const table = tables.find(({ name }) => name === picked) ?? tables[0]
  if (!table) return <p className="grid size-full place-items-center text-sm text-soft-foreground">This database has no tables.</p>
  return <TableContents hostPath={hostPath} key={table.name} onPick={pick} table={table} tables={tables} version={version} />
}

type TableContentsProps = {
  hostPath: string
  table: DatabaseTable
  tables: readonly DatabaseTable[]
  version: string
  onPick: (name: string) => void
}

function TableContents({ hostPath, onPick, table, tables, version }: TableContentsProps) {
  const client = useQueryClient()
  const ask = useGridComment()
  const queryKey = ['database-table', hostPath, version, table.name]
  const { data, error } = useQuery<TableContent>({
    queryKey,
    queryFn: ({ signal }) =>
      readTable({
        path: hostPath,
        table: table.name,
        signal,
        // The former rows stay until all new ones are there.
        onFirst(content) {
          if (!data) client.setQueryData(queryKey, content)
        },
      }),
    gcTime: 0,
    placeholderData: keepPreviousData,
    retry: false,
    structuralSharing: false,
  })
  const picker = <TablePicker onPick={onPick} table={table} tables={tables} />
  // Keep the picker: another table may be readable.
  if (error && !data)
    return (
      <div className="absolute inset-0 flex flex-col">
        <div className="flex h-10 flex-none items-center border-b border-border px-2">{picker}</div>
        <p className="grid flex-1 place-items-center p-6 text-center text-sm text-soft-foreground">
          Couldn’t read “{table.name}”. {error.message}
        </p>
      </div>
    )
  if (!data) return <FileLoading />
  const onAsk = ask && ((block: GridBlock, anchor: GridAnchor) => ask({ ...data, name: titleOf(table) }, block, anchor))
  return <DataGrid {...data} lead={picker} title={titleOf(table)} {...(onAsk && { onAsk })} />
}

const titleOf = ({ name, type }: DatabaseTable): string => (type === 'view' ? `${name} (view)` : name)

function TablePicker({ onPick, table, tables }: Pick<TableContentsProps, 'onPick' | 'table' | 'tables'>) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button className="mr-1 h-7 min-w-0 rounded-sm px-2" size="sm" title="Tables" variant="ghost">
          <Table2 absoluteStrokeWidth className="text-muted-foreground" size={16} strokeWidth={1.5} />
          <span className="truncate">{titleOf(table)}</span>
          <ChevronsUpDown absoluteStrokeWidth className="text-muted-foreground" size={14} strokeWidth={1.5} />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="max-h-96 overflow-y-auto">
        <DropdownMenuRadioGroup onValueChange={onPick} value={table.name}>
          {tables.map((one) => (
            <DropdownMenuRadioItem closeOnClick key={one.name} value={one.name}>
              {titleOf(one)}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
