import { useAtomValue } from 'jotai'
import { useCallback, useEffect, useMemo, useRef, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { fileVersionIn } from '../../../../../shared/app-files.ts'
import { cn } from '../../../../kit/tools/cn.ts'
import { selectSurface } from '../../../../kit/tools/select-surface.ts'
import { FileLoading } from '../../../../common/pictures/file-loading.tsx'
import { FilePreviewFallback } from '../states/file-fallback.tsx'
import { HeldFile } from '../states/held-file.tsx'
import { UpdatedNote } from '../states/updated-note.tsx'
import { UpdatedNoteContext, useUpdatedNote, type MarkUpdated } from '../states/use-updated-note.ts'
import { FileActions } from './file-actions.tsx'
import { richViewName } from './rich-view-name.ts'
import type { FileRef } from '../../../../common/files/file-ref.ts'
import { keyOfOpenFile } from '../../../../common/files/live/moved-files.ts'
import type { ViewerContext } from './types.ts'
import { useFileType } from './use-file-type.ts'
import { renderSource, VIEWERS } from './viewers.tsx'
import { wrapLinesAtom } from './wrap-lines.ts'

type FileViewerProps = {
  /** Callers key the viewer by the file (`keyOfOpenFile`, if it may be moved while it is shown). */
  file: FileRef
  /** Whether this is the file's own place, where it can be edited. */
  editable?: boolean
  className?: string
  /** The element in the row above to draw the file's actions in. Without it, none are drawn. */
  actionsInto?: HTMLElement | null
  /** Drawn before the actions. */
  actionsLead?: ReactNode
  onInfo?: () => void
  /** Shows the source of a file that also has a richer view. */
  onShowSource?: () => void
  /** Returns from the source to the richer view. Only given while the source is shown. */
  onLeaveSource?: () => void
  /**
   * An HTML file as a page, where the surface can draw one, and that page's menu. Without `view`, the caller draws the page over this
   * viewer.
   */
  page?: { menu: ReactNode; view?: ReactNode }
  /** Drawn only to take a picture of the file. */
  silent?: boolean
}

/** Shows any file: in the view for its type, or as a card that names the program that can open it. */
export function FileViewer({ actionsInto, actionsLead, className, editable = false, file, page, silent = false, ...way }: FileViewerProps) {
  // While the file is open, its view stays the same under every name.
  const [{ filename, hostPath }] = useState(file)
  const [key] = useState(() => (silent ? '' : keyOfOpenFile(hostPath)))
  const fileType = useFileType({ ...file, filename })
  // The address that failed, so that another version of the file is tried again.
  const [failedImage, setFailedImage] = useState<string>()
  const [imageControlsInto, setImageControlsInto] = useState<HTMLElement | null>(null)
  const { mark, ...note } = useUpdatedNote()
  const wrapLines = useAtomValue(wrapLinesAtom)
  const frameRef = useRef<HTMLDivElement>(null)
  const context = useMemo(
    (): ViewerContext => ({
      file,
      editable,
      fallback: <FilePreviewFallback file={file} />,
      wrapLines,
      imageControlsInto,
      imageLoadError: failedImage === file.url,
      onImageError: () => setFailedImage(file.url),
    }),
    [editable, failedImage, file, imageControlsInto, wrapLines],
  )
  const row = fileType && VIEWERS[fileType]
  const richView = fileType && richViewName({ fileType, filename: file.filename, hasPage: page !== undefined })
  const isSource = editable && richView !== undefined && way.onLeaveSource !== undefined
  const shownPage = fileType === 'html' && !isSource ? page : undefined
  useMarkNewVersions(editable && (isSource || row?.isEditedLive) ? undefined : file.url, mark)
  const markMerged = useMarkMerged(file.url, mark)
  return (
    <UpdatedNoteContext value={markMerged}>
      <div
        className={cn('relative min-h-0 min-w-0', className)}
        data-find-surface=""
        inert={silent}
        onKeyDown={selectSurface}
        ref={frameRef}
      >
        {shownPage ? (
          shownPage.view
        ) : (
          <HeldFile isOff={silent} key={isSource ? 'source' : 'file'} thing={`${isSource ? 'source' : 'file'}:${key}`}>
            {!fileType ? <FileLoading /> : isSource ? renderSource(context, fileType) : row ? row.render(context) : context.fallback}
          </HeldFile>
        )}
        {!silent && <UpdatedNote {...note} />}
      </div>
      {actionsInto &&
        createPortal(
          <>
            {actionsLead}
            <span className="contents" ref={setImageControlsInto} />
            <FileActions
              file={file}
              frameRef={frameRef}
              isText={isSource || (!shownPage && row?.isText === true)}
              onInfo={way.onInfo}
              pageMenu={shownPage?.menu}
              source={richView === undefined ? undefined : { isSource, richView, toggle: isSource ? way.onLeaveSource : way.onShowSource }}
            />
          </>,
          actionsInto,
        )}
    </UpdatedNoteContext>
  )
}

/**
 * Marks the file as updated when the view gets a new version of it, which it sees by the address. A live editor never gets one, and a file that
 * has only moved is none.
 */
function useMarkNewVersions(url: string | undefined, mark: MarkUpdated): void {
  const shown = useRef(url)
  useEffect(() => {
    if (shown.current === url) return
    // Until a folder has listed the file, its address names no version.
    const isNextVersion = shown.current?.includes('version=') && url?.split('?')[0] === shown.current.split('?')[0]
    shown.current = url
    if (isNextVersion) mark(writtenAt(url))
  }, [mark, url])
}

/** For a live editor, which knows that the file was written but not when. A change that it missed behind another tab may be old. */
function useMarkMerged(url: string, mark: MarkUpdated): MarkUpdated {
  const shown = useRef(url)
  useEffect(() => {
    shown.current = url
  }, [url])
  return useCallback((at) => mark(at ?? writtenAt(shown.current)), [mark])
}

/** When the version of the file in this address was written. */
function writtenAt(url: string): number | undefined {
  const written = Number.parseFloat(fileVersionIn(url) ?? '')
  return Number.isFinite(written) && written > 0 ? written : undefined
}
