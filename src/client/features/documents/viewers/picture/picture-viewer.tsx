import { X } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { getFileType } from '../../../../common/file-visuals/file-kinds.ts'
import { IconButton } from '../../../../kit/ui/icon-button.tsx'
import { FilePreviewFallback } from '../states/file-fallback.tsx'
import { ImageViewer } from '../../../../common/pictures/image-viewer.tsx'
import { PathTooltip } from '../../../../common/files/trail/path-tooltip.tsx'

type PictureViewerProps = { onClose: () => void; picture: { filename: string; url: string; mimeType?: string } }

/** One picture by its address, with a way to close it. */
export function PictureViewer({ onClose, picture }: PictureViewerProps) {
  const [controlsInto, setControlsInto] = useState<HTMLElement | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const { filename, mimeType } = picture
  const isImage = getFileType(picture) === 'image' || (mimeType === undefined && !filename.includes('.'))
  return (
    <div className="flex size-full min-h-0 flex-col">
      <FileViewerHeader actions={<span className="contents" ref={setControlsInto} />} name={filename} onClose={onClose} path={filename} />
      <div className="relative min-h-0 flex-1">
        {isImage && !hasFailed ? (
          <ImageViewer controlsInto={controlsInto} file={picture} key={picture.url} onError={() => setFailed(true)} />
        ) : (
          <FilePreviewFallback file={{ filename }} {...(isImage && { extension: 'jpg' })} />
        )}
      </div>
    </div>
  )
}

type FileViewerHeaderProps = { actions?: ReactNode; name: string; onClose: () => void; path: string }

/** The bar above a file that is shown on its own. */
const FileViewerHeader = ({ actions, name, onClose, path }: FileViewerHeaderProps) => (
  <header className="flex h-(--bar-height) flex-none items-center gap-0.5 border-b border-border px-1.5">
    <IconButton className="size-7 p-0" icon={X} onClick={onClose} tooltip="Close" />
    <PathTooltip path={path}>
      <h2 className="min-w-0 flex-1 truncate px-2 text-sm font-medium">{name}</h2>
    </PathTooltip>
    {actions}
  </header>
)
