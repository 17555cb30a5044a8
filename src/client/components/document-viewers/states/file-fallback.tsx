/*
 * Draws a card with a file's icon, its name and one line on why it is not shown, and a button to
 * open it where the hook offers one. The error comes through context and not as a prop, so the
 * same element can be handed to `ViewerSurface` as its fallback before anything has failed.
 */
import { useContext } from 'react'
import { useFileOpenControl } from '../../../hooks/open-files/file-open-target.ts'
import { FileTypeIcon } from '../../file-visuals/file-type-icon.tsx'
import { Button } from '../../ui/button.tsx'
import type { FileRef } from '../registry/types.ts'
import { describeViewerError, ViewerErrorContext } from './viewer-errors.ts'

/** A file that the window cannot show: what it is, and the program of the computer that can. */
export function FilePreviewFallback({ file }: { file: Pick<FileRef, 'filename' | 'hostPath'> }) {
  // Undefined where no viewer around the card has failed; the line then falls back to the general
  // "Preview unavailable" text.
  const error = useContext(ViewerErrorContext)
  const { open, openLabel, showOpen } = useFileOpenControl(file, { loadCandidates: false })
  return (
    <div className="grid size-full place-items-center p-6" data-slot="file-fallback">
      <div className="flex max-w-80 min-w-0 flex-col items-center gap-3 text-center">
        <FileTypeIcon className="size-12" fileName={file.filename} />
        <div className="max-w-full min-w-0">
          <p className="font-medium wrap-anywhere">{file.filename}</p>
          <p className="text-sm text-muted-foreground">{describeViewerError(error)}</p>
        </div>
        {showOpen && (
          <Button onClick={open} size="sm" variant="outline">
            {openLabel}
          </Button>
        )}
      </div>
    </div>
  )
}
