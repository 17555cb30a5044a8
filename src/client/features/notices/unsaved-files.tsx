/*
 * Shows a toolbar button with a menu of the unsaved files, and retries in the background for as
 * long as the live list has any. A retry doesn't change the list here: a file leaves the menu when
 * the query stops naming it.
 */
import { useQuery } from '@tanstack/react-query'
import { FilePen } from 'lucide-react'
import { useEffect } from 'react'
import { nameOf } from '../../../shared/host-path.ts'
import { saveLeftEdits } from '../../common/files/live/unsaved-edits.ts'
import { liveOptions, rpcClient } from '../../common/base/rpc/client.ts'
import { Button } from '../../kit/ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../kit/ui/dropdown-menu.tsx'
import { useWindow } from '../../common/tabs/context.ts'

const SAVE_EVERY_MS = 5000

/** Names the files with text that couldn't be saved, until they have it. Leads to them, and saves what their closed editors left. */
export function UnsavedFiles() {
  const { data: files = [] } = useQuery(liveOptions(rpcClient.unsavedEdits.live.files)())
  const { openPath } = useWindow()
  const [first] = files
  // The effect depends on this boolean and not on the list, so going from 1 file to 3 keeps the
  // same timer instead of starting its 5 seconds again.
  const areAny = first !== undefined
  useEffect(() => {
    if (!areAny) return undefined
    // One set is handed to each attempt of this timer, so what is put in it carries over to the
    // next. It starts empty again after the list has been empty.
    const outdated = new Set<string>()
    const save = () => void saveLeftEdits(outdated).catch(() => {}) // The files stay named.
    const saving = setInterval(save, SAVE_EVERY_MS)
    return () => clearInterval(saving)
  }, [areAny])
  if (first === undefined) return null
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
