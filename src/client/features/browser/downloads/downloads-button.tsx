/*
 * Shows a toolbar button with a ring while downloads run, and a popover that lists the downloads
 * with the actions their state permits. The list comes from one live query. The rows and the clear
 * button send commands over RPC and change no local copy, so the list changes only when the query
 * delivers new data. Opening a finished file closes the popover, while the other row actions leave
 * it open. A command that fails ends in a toast.
 */
import { useQuery } from '@tanstack/react-query'
import { Download, FolderOpen, RotateCw, X } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { type DownloadRecord, isRunning, type ListedDownload } from '../../../../shared/browser/downloads.ts'
import type { BrowserTargetId } from '../../../../shared/browser/targets.ts'
import { nameOf } from '../../../../shared/host-path.ts'
import { fileHref } from '../../../../shared/screen-routes.ts'
import { liveOptions, rpcClient } from '../../../common/base/rpc/client.ts'
import { FileTypeGlyph } from '../../../common/file-visuals/file-type-icon.tsx'
import { resolveFileTypeIcon } from '../../../common/file-visuals/file-type-icons.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/ui/popover.tsx'
import { toast } from '../../../kit/ui/toast/index.ts'
import { ToolbarTooltip } from '../../../kit/ui/toolbar-tooltip.tsx'
import { useWindow } from '../../../common/tabs/context.ts'
import { statusLine } from './status-line.ts'
import { cn } from '../../../kit/tools/cn.ts'

/**
 * One shared array, so that the default keeps its identity between renders until the query has
 * data. Until then the popover shows its text for an empty list.
 */
const NONE: readonly ListedDownload[] = []

/** The button for downloads above a page. It shows their progress, and its menu opens recent ones. */
export function DownloadsButton({ targetId }: { targetId: BrowserTargetId }) {
  const { data: downloads = NONE } = useQuery(liveOptions(rpcClient.browser.live.downloads)())
  // The state is held here rather than in the popover, because a row must be able to close it
  // after opening a file.
  const [isOpen, setOpen] = useState(false)
  // This also decides whether the list can be cleared: with 2 of 3 downloads running the button is
  // there, with 3 of 3 it isn't.
  const running = downloads.filter(isRunning)
  return (
    <Popover onOpenChange={setOpen} open={isOpen}>
      <ToolbarTooltip label="Downloads">
        <PopoverTrigger asChild>
          <Button className="relative" size="icon" type="button" variant="ghost-toolbar">
            {running.length > 0 && <ProgressRing className="absolute inset-0 m-auto" downloads={running} />}
            <Download className={running.length ? 'size-3!' : undefined} />
          </Button>
        </PopoverTrigger>
      </ToolbarTooltip>
      <PopoverContent align="end" aria-label="Downloads" className="flex w-80 flex-col p-0" maxHeight="26rem">
        {downloads.length ? (
          <>
            <ul className="min-h-0 overflow-y-auto overscroll-contain p-1">
              {downloads.map((download) => (
                <DownloadRow download={download} key={download.id} onOpened={() => setOpen(false)} targetId={targetId} />
              ))}
            </ul>
            {running.length < downloads.length && (
              <div className="flex-none border-t border-border p-1">
                <Button
                  className="w-full"
                  onClick={() => act(rpcClient.browser.downloads.clear.call())}
                  size="sm"
                  type="button"
                  variant="ghost"
                >
                  Clear list
                </Button>
              </div>
            )}
          </>
        ) : (
          <p className="p-4 text-center text-muted-foreground">Files you download show up here.</p>
        )}
      </PopoverContent>
    </Popover>
  )
}

/**
 * Starts a command without waiting for it. The `catch` keeps a rejection from going unhandled, and
 * `void` drops the promise, so that click handlers return nothing.
 */
const act = (doing: Promise<unknown>) => void doing.catch((cause: unknown) => toast.error('That didn’t work', { cause }))

type RowProps = { download: ListedDownload; onOpened: () => void; targetId: BrowserTargetId }

/**
 * The main button's `before:` layer covers the whole list item, which is its nearest positioned
 * ancestor. A click beside the text therefore opens the file as well. Making the button itself
 * `relative` would shrink that layer to the text.
 */
function DownloadRow({ download, onOpened, targetId }: RowProps) {
  const { exists, id, path, state, url } = download
  // The file may have been renamed, because one with the proposed name already existed.
  const filename = path === null ? download.filename : nameOf(path)
  // Both opening the file and showing it in its folder depend on this. The null check is part of
  // it so that TypeScript knows `path` is a string wherever `isThere` has been tested.
  const isThere = state === 'completed' && exists && path !== null
  // Only http and https addresses can be requested again. A failed download from a `data:` address
  // gets no retry button, just the one that removes it.
  const canRetry = (state === 'failed' || state === 'canceled') && /^https?:/i.test(url)
  const { openScreen } = useWindow()
  const open = () => {
    // The button has `aria-disabled` instead of `disabled`, so it can still be focused and
    // clicked. This check is what makes such a click do nothing.
    if (!isThere) return
    // Use a new tab, so that the page that the download came from stays as it is.
    openScreen(fileHref(path), { newTab: true })
    onOpened()
  }
  const { downloads } = rpcClient.browser
  return (
    <li className="group relative flex items-center gap-2.5 rounded-md p-2 has-[button:hover]:bg-accent">
      <FileTypeGlyph className="size-5 flex-none" icon={resolveFileTypeIcon(filename)} />
      <button
        className="min-w-0 flex-1 text-left outline-none before:absolute before:inset-0 before:rounded-md focus-visible:before:ring-3 focus-visible:before:ring-ring/50 focus-visible:before:ring-inset aria-disabled:cursor-default"
        aria-disabled={!isThere}
        onClick={open}
        type="button"
      >
        <span className="block truncate">{filename}</span>
        <span className="block truncate text-xs text-muted-foreground tabular-nums">{statusLine(download)}</span>
      </button>
      {isRunning(download) ? (
        <Act label={`Stop ${filename}`} onClick={() => act(downloads.stop.call({ id }))}>
          <X />
        </Act>
      ) : (
        <>
          {canRetry && (
            <Act label={`Download ${filename} again`} onClick={() => act(downloads.retry.call({ id, targetId }))}>
              <RotateCw />
            </Act>
          )}
          {isThere && (
            <Act label={`Show ${filename} in its folder`} onClick={() => act(rpcClient.utils.showFileInFolder.call({ filepath: path }))}>
              <FolderOpen />
            </Act>
          )}
          <Act label={`Remove ${filename} from the list`} onClick={() => act(downloads.remove.call({ id }))}>
            <X />
          </Act>
        </>
      )}
    </li>
  )
}

/**
 * `relative` is needed here: it puts the button above the row's click layer, which would otherwise
 * take the click and open the file.
 */
const Act = ({ children, label, onClick }: { children: ReactNode; label: string; onClick: () => void }) => (
  <Button
    aria-label={label}
    className="relative flex-none"
    onClick={onClick}
    size="icon-sm"
    title={label}
    type="button"
    variant="ghost-toolbar"
  >
    {children}
  </Button>
)

const RADIUS = 9
/**
 * The circumference, about 56.5 units. The arc is a dash cut from it, so at half progress the dash
 * is about 28.3 long, and the gap after it is long enough to hide the rest.
 */
const LENGTH = 2 * Math.PI * RADIUS

/** The combined progress of all downloads. It spins while the total size is unknown. */
function ProgressRing({
  className,
  downloads,
}: {
  className?: string
  downloads: readonly Pick<DownloadRecord, 'receivedBytes' | 'totalBytes'>[]
}) {
  // Downloads of unknown size are left out of both sums, since their bytes would raise the
  // progress without a total to match. With 2048 of 4096 bytes and another at 500 of 0, the result
  // is 0.5.
  const known = downloads.filter(({ totalBytes }) => totalBytes > 0)
  const total = known.reduce((sum, { totalBytes }) => sum + totalBytes, 0)
  const received = known.reduce((sum, { receivedBytes }) => sum + receivedBytes, 0)
  // Undefined means that no running download has a known size; the ring then spins with a quarter
  // of its arc drawn. The cap keeps the dash within the circle if more bytes arrive than were
  // announced.
  const fraction = total > 0 ? Math.min(1, received / total) : undefined
  // The radius of 9 and half the stroke reach 10 units from the center at 11, so the ring fits the
  // 22-unit view box without being clipped.
  const circle = { cx: 11, cy: 11, fill: 'none', r: RADIUS, strokeWidth: 2 }
  return (
    <svg aria-hidden className={cn('size-5.5 -rotate-90', fraction === undefined && 'animate-spin', className)} viewBox="0 0 22 22">
      <circle {...circle} className="opacity-15" stroke="currentColor" />
      <circle
        {...circle}
        className="stroke-brand transition-[stroke-dasharray] duration-(--time-settle) ease-out"
        strokeDasharray={`${LENGTH * (fraction ?? 0.25)} ${LENGTH}`}
        strokeLinecap="round"
      />
    </svg>
  )
}
