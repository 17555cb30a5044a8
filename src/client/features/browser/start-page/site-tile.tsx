import type { DragEvent, ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { Favicon } from '../../../common/links/site-icon.tsx'
import { PageContextMenu } from '../../../common/pages/page-menu.tsx'
import { nameOfPage } from '../../../common/pages/page-place.tsx'
import { PageTooltip } from '../page-tooltip.tsx'
import { usePageClicks } from '../../../common/pages/use-page-clicks.ts'

type SiteTileProps = {
  /** Menu items for the list's own entry. */
  entryItems: ReactNode
  /** Replaces the name, and then a click on the tile opens nothing. */
  nameField?: ReactNode
  onDragStart?: (event: DragEvent) => void
  onOpen: (url: string) => void
  title?: string
  url: string
}

const TILE = 'grid w-full min-w-0 justify-items-center gap-1.5 rounded-md px-1 py-2 text-xs select-none'

/** A tile for a site that the person may want to open again, with its icon above its name. */
export function SiteTile({ entryItems, nameField, onDragStart, onOpen, title, url }: SiteTileProps) {
  const clicksOf = usePageClicks()
  const icon = (
    <span className="grid size-11 place-items-center rounded-xl bg-card shadow-sm">
      <Favicon className="size-5 border-0" hasTooltip={false} url={url} />
    </span>
  )
  return (
    // Keep the context menu mounted while it closes after Rename. If it disappeared at once, it would take the focus from the field.
    <PageContextMenu entryItems={entryItems} onOpen={onOpen} url={url}>
      {nameField ? (
        <div className={TILE}>
          {icon}
          {nameField}
        </div>
      ) : (
        <PageTooltip title={title} url={url}>
          <button
            className={cn(TILE, 'hover:bg-accent data-popup-open:bg-accent')}
            draggable={onDragStart !== undefined}
            onDragStart={onDragStart}
            type="button"
            {...clicksOf(url, onOpen)}
          >
            {icon}
            <span className="h-4 w-full truncate" dir="auto">
              {title || siteName(url)}
            </span>
          </button>
        </PageTooltip>
      )}
    </PageContextMenu>
  )
}

const siteName = (url: string) => URL.parse(url)?.host.replace(/^www\./, '') || nameOfPage(url)
