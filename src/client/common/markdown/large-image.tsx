/*
 * Draws a dialog that is open for as long as it is mounted, so the caller closes it by unmounting
 * it when `onOpenChange` reports false. The title row holds an empty element that is handed to the
 * viewer as the place for its controls. An error from the viewer replaces it with a line of text.
 */
import { X } from 'lucide-react'
import { useState } from 'react'
import { ImageViewer } from '../pictures/image-viewer.tsx'
import { Button } from '../../kit/ui/button.tsx'
import { Dialog, DialogClose, DialogContent, DialogTitle } from '../../kit/ui/dialog.tsx'

type LargeImageProps = { alt: string; onOpenChange: (open: boolean) => void; src: string }

/** Shows a picture as large as the window, where it can be zoomed and moved. */
export function LargeImage({ alt, onOpenChange, src }: LargeImageProps) {
  // State instead of a ref object, because the element exists only after the first commit, and the
  // viewer must then be drawn again to receive it.
  const [controlsInto, setControlsInto] = useState<HTMLElement | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const name = alt || 'Image'
  return (
    <Dialog onOpenChange={onOpenChange} open>
      <DialogContent className="flex h-full flex-col gap-3 overflow-hidden p-3" maxHeight="52rem" maxWidth="80rem">
        <div className="flex items-center gap-1">
          <DialogTitle className="min-w-0 flex-1 truncate px-2">{name}</DialogTitle>
          <span className="contents" ref={setControlsInto} />
          <DialogClose asChild>
            <Button aria-label="Close" size="icon" variant="ghost">
              <X />
            </Button>
          </DialogClose>
        </div>
        <div className="relative min-h-0 flex-1 overflow-hidden rounded-lg">
          {hasFailed ? (
            <p className="p-4 text-center text-muted-foreground">Couldn’t show the image.</p>
          ) : (
            <ImageViewer controlsInto={controlsInto} file={{ filename: name, url: src }} onError={() => setFailed(true)} />
          )}
        </div>
      </DialogContent>
    </Dialog>
  )
}
