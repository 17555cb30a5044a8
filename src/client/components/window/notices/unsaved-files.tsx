/*
 * Puts a button in the window while the live query lists files, with a menu that opens each of
 * them by its path.
 */
import { useQuery } from '@tanstack/react-query'
import { FilePen } from 'lucide-react'
import { nameOf } from '../../../../shared/host-path.ts'
import { liveOptions, rpcClient } from '../../../rpc/client.ts'
import { Button } from '../../ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/dropdown-menu.tsx'
import { useWindow } from '../context.ts'

/** Names the files with text that couldn't be saved, until they have it. Leads to them. */
export function UnsavedFiles() {
  const { data: files = [] } = useQuery(liveOptions(rpcClient.unsavedEdits.live.files)())
  const { openPath } = useWindow()
  // No first file means an empty list, which is also what stands in until the query has data, so
  // nothing is drawn in either case.
  const [first] = files
  if (first === undefined) return null
  // One file is named on the button, while three read “3 files aren’t saved”. The menu shows names
  // but keys and opens by path, so two files with the same name in different folders stay apart.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button className="max-w-60 text-destructive-ink [app-region:no-drag]" size="xs" type="button" variant="ghost-toolbar">
          <FilePen />
          <span className="truncate">{files.length === 1 ? `${nameOf(first)} isn’t saved` : `${files.length} files aren’t saved`}</span>
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {files.map((file) => (
          <DropdownMenuItem key={file} onClick={() => openPath(file)}>
            Open {nameOf(file)}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
