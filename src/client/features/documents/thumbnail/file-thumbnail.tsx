import { useState, type ReactNode } from 'react'
import { getComputerFileUrl, getComputerThumbnailUrl } from '../../../../shared/app-files.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { FileViewer } from '../viewers/registry/file-viewer.tsx'
import { useSeenSrc } from '../../../common/file-visuals/seen-src.ts'
import { useTheme } from '../../../common/base/theme-provider.tsx'

/** The page-shaped box of every thumbnail, as wide as its container. */
const THUMBNAIL_BOX_CLASS =
  'pointer-events-none relative block aspect-39/50 w-full overflow-clip rounded-md bg-background shadow-sm select-none'
/** How much smaller a document is drawn than in a pane. */
const THUMBNAIL_SCALE = 0.4

type FileThumbnailProps = {
  hostPath: string
  name: string
  /** The URL of the file's content. */
  url?: string
  /** The time when the file was last changed. A new value requests a new picture. */
  version?: number | string
}

/** A small picture of a file: its thumbnail, or else its own viewer scaled down. Callers must key it by the path. */
export function FileThumbnail({ hostPath, name, url, version }: FileThumbnailProps) {
  const { resolvedTheme } = useTheme()
  const picture = getComputerThumbnailUrl({ hostPath, size: 512, theme: resolvedTheme, version }) || undefined
  const [failed, setFailed] = useState<string>()
  const isDrawn = picture !== undefined && picture !== failed
  const { ref, src } = useSeenSrc(isDrawn ? picture : undefined)
  if (isDrawn)
    return (
      <div className={THUMBNAIL_BOX_CLASS} ref={ref}>
        {src && <img alt="" className="size-full object-contain" draggable={false} onError={() => setFailed(src)} src={src} />}
      </div>
    )
  const file = { filename: name, hostPath, url: url ?? getComputerFileUrl({ hostPath, version }) }
  return (
    <DocumentThumbnail key={hostPath}>
      <FileViewer className="h-full" file={file} silent />
    </DocumentThumbnail>
  )
}

/** Lays out its content at the size of a whole pane, and scales it down. The content isn't interactive. */
const DocumentThumbnail = ({ children }: { children: ReactNode }) => (
  <div className={cn(THUMBNAIL_BOX_CLASS, 'contain-inline-size')} inert>
    <div
      className="absolute top-0 left-0 origin-top-left **:[scrollbar-width:none] **:data-[slot=viewer-toolbar]:border-transparent"
      style={{ height: `${100 / THUMBNAIL_SCALE}%`, scale: THUMBNAIL_SCALE, width: `${100 / THUMBNAIL_SCALE}%` }}
    >
      {children}
    </div>
  </div>
)

type Tile = { id: string; content: ReactNode }

/** A titled group of tiles. Renders nothing without tiles. */
export const TileSection = ({ label, tiles }: { label: string; tiles: readonly Tile[] }) =>
  tiles.length > 0 && (
    <section aria-label={label}>
      <h3 className="pb-2 text-xs font-medium text-muted-foreground">{label}</h3>
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(15rem,100%),1fr))] gap-4">
        {tiles.map(({ content, id }) => (
          <li className="min-w-0" key={id}>
            {content}
          </li>
        ))}
      </ul>
    </section>
  )
