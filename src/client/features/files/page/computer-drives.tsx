/*
 * Shows the computer's disks as tiles, each with a bar for its used space, and hands the path of
 * an opened disk to `onOpen`. The disks come from a query that `useDiskChanges` can fetch again.
 * Opening in a new tab or window bypasses `onOpen` and goes through the window's `openScreen`. The
 * tile that the person came from is marked in the DOM, and an effect reads that mark to place the
 * focus.
 */
import { useQuery } from '@tanstack/react-query'
import { HardDrive } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { osConventions } from '../../../../shared/os-conventions.ts'
import { folderHref } from '../../../../shared/screen-routes.ts'
import { openClickGestures } from '../../../kit/tools/click-gestures.ts'
import { titleIfCut } from '../../../kit/tools/title-if-cut.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { useDiskChanges } from '../../../common/files/folders/computer-places.ts'
import { formatByteSize } from '../../../common/files/listing/sorting.ts'
import { Progress } from '../../../kit/ui/progress.tsx'
import { Spinner } from '../../../kit/ui/spinner.tsx'
import { useWindow } from '../../../common/tabs/context.ts'

type ComputerDrivesProps = {
  /** The disk that the person came from. */
  select: string | undefined
  onOpen: (path: string) => void
}

/** The computer itself, with its disks and how full they are. This isn't a listing, because no file action applies to a disk. */
export function ComputerDrives({ onOpen, select }: ComputerDrivesProps) {
  // Disks that were read before stay in `drives` when a later fetch fails, so the error text
  // appears only if there is nothing to show.
  const { data: drives, isError, refetch } = useQuery(rpcClient.workspace.computer.drives.queryOptions())
  const list = useRef<HTMLUListElement>(null)
  useDiskChanges(refetch)
  // The effect depends on this boolean and not on `drives`. Otherwise each refetch with changed
  // disks would run it again and could move the focus.
  const isRead = drives !== undefined
  useEffect(() => {
    // The focused element is gone, so focus a disk.
    if (!isRead || document.activeElement !== document.body) return
    // Without a marked tile, the first disk gets the focus. If there are no disks, nothing is
    // focused.
    const tile = list.current?.querySelector<HTMLElement>('[data-came-from]') ?? list.current?.querySelector('button')
    tile?.focus()
  }, [isRead])

  if (isError && !drives) return <p className="m-auto p-6 text-sm text-muted-foreground">Couldn’t read this computer’s disks.</p>
  if (!drives) return <Spinner className="m-auto size-5 text-muted-foreground" delay={300} />
  return (
    <ul
      aria-label={osConventions().computer}
      className="grid min-h-0 flex-1 grid-cols-[repeat(auto-fill,minmax(min(15rem,100%),1fr))] content-start gap-3 overflow-y-auto p-4"
      ref={list}
    >
      {drives.map((drive) => (
        <li key={drive.path}>
          <DriveTile {...drive} cameFrom={drive.path === select} onOpen={onOpen} />
        </li>
      ))}
    </ul>
  )
}

type Drive = Awaited<ReturnType<typeof rpcClient.workspace.computer.drives.call>>[number]

/**
 * The mark is `undefined` and not `false` for other disks, because React would write
 * `data-came-from="false"`, which the selector above would match too. The bar shows the used
 * share: with a size of 500 and 125 free, it stands at 75. A size of 0 gives 0, which avoids
 * dividing by zero. Without `space`, the tile shows only the name.
 */
function DriveTile({ cameFrom, name, onOpen, path, space }: Drive & { cameFrom: boolean; onOpen: (path: string) => void }) {
  const { openScreen } = useWindow()
  const href = folderHref(path)
  return (
    <button
      className="flex w-full items-center gap-3 rounded-xl bg-card p-3 text-left shadow-sm hover:bg-accent"
      data-came-from={cameFrom || undefined}
      type="button"
      {...openClickGestures({
        open: () => onOpen(path),
        openInNewTab: () => openScreen(href, { newTab: true, behind: true }),
        openInNewWindow: () => openScreen(href, { newWindow: true }),
      })}
    >
      <HardDrive absoluteStrokeWidth className="shrink-0 text-muted-foreground" size={20} strokeWidth={1.5} />
      <span className="grid min-w-0 flex-1 gap-1">
        <span className="truncate text-sm font-medium" {...titleIfCut(name)}>
          {name}
        </span>
        {space && (
          <>
            <Progress aria-hidden className="h-1" value={space.size ? ((space.size - space.free) / space.size) * 100 : 0} />
            <span className="text-xs text-muted-foreground tabular-nums">
              {formatByteSize(space.free)} free of {formatByteSize(space.size)}
            </span>
          </>
        )}
      </span>
    </button>
  )
}
