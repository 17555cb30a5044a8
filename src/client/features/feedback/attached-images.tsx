/*
 * Shows the images attached to feedback and lets the user add or remove them, while the list
 * itself belongs to the parent. Chosen files, chosen captures and removals go up through the
 * callbacks, and their outcome comes back as new `images`, `isReading` and `problems`. Files come
 * from a hidden input that a button opens. In developer mode, a menu also offers recent captures
 * that aren't attached yet.
 */
import { Camera, ImagePlus, X } from 'lucide-react'
import { useRef } from 'react'
import type { Capture } from '../../../shared/captures.ts'
import { FEEDBACK_IMAGES } from '../../../shared/problem-reports/feedback-images.ts'
import { useDeveloperMode } from '../../common/base/use-developer-mode.ts'
import { formatTimestamp } from '../../kit/tools/format-time.ts'
import type { AttachedImage } from '../../common/problem-reports/draft.ts'
import { captureUrl, useCaptures } from './captures/captures.ts'
import { Button } from '../../kit/ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../kit/ui/dropdown-menu.tsx'
import { Spinner } from '../../kit/ui/spinner.tsx'

type AttachedImagesProps = {
  images: readonly AttachedImage[]
  /**
   * This only shows the spinner. Images can still be added and removed meanwhile.
   */
  isReading: boolean
  /**
   * Each text is also the key of its list item, so two equal texts at once would clash.
   */
  problems: readonly string[]
  onAddCapture: (capture: Capture) => void
  /**
   * Gets all files chosen in one go, even if they are more than the places left: the limit here
   * only takes the buttons away.
   */
  onAddImages: (files: readonly File[]) => void
  onRemove: (image: AttachedImage) => void
}

/** The pictures attached to feedback, and the buttons that add more. */
export function AttachedImages({ images, isReading, onAddCapture, onAddImages, onRemove, problems }: AttachedImagesProps) {
  // The file input is hidden, so the visible button clicks it through this ref.
  const picker = useRef<HTMLInputElement>(null)
  const isDeveloper = useDeveloperMode()
  return (
    <div className="grid gap-2">
      {images.length > 0 && (
        <ul aria-label="Images" className="flex flex-wrap gap-2">
          {images.map((image) => (
            <li className="relative w-24" key={image.id}>
              <img alt="" className="h-18 w-24 rounded-md bg-muted object-contain inset-ring inset-ring-border" src={image.src} />
              <p className="truncate pt-0.5 text-xs text-muted-foreground" title={image.name}>
                {image.name}
              </p>
              <button
                aria-label={`Remove “${image.name}”`}
                className="absolute -top-1.5 -right-1.5 grid size-5 place-items-center rounded-full bg-popover text-muted-foreground shadow-sm hover:text-foreground"
                onClick={() => onRemove(image)}
                type="button"
              >
                <X size={12} />
              </button>
            </li>
          ))}
        </ul>
      )}
      <div className="flex flex-wrap items-center gap-1">
        {images.length < FEEDBACK_IMAGES.most && (
          <>
            <Button className="-ml-2" onClick={() => picker.current?.click()} size="sm" type="button" variant="ghost">
              <ImagePlus size={16} />
              Add images…
            </Button>
            {isDeveloper && <CapturePicker attached={images} onPick={onAddCapture} />}
          </>
        )}
        {isReading && <Spinner />}
      </div>
      {problems.length > 0 && (
        <ul className="grid gap-0.5 text-warning-ink" role="alert">
          {problems.map((problem) => (
            <li className="wrap-anywhere" key={problem}>
              {problem}
            </li>
          ))}
        </ul>
      )}
      <input
        accept="image/png,image/jpeg,image/webp,image/gif"
        aria-label="Images to add"
        hidden
        multiple
        onChange={({ currentTarget }) => {
          // The files are copied into an array first, because the reset below empties the input's
          // own list.
          onAddImages(Array.from(currentTarget.files ?? []))
          // Reset, so that the same file can be chosen again.
          currentTarget.value = ''
        }}
        ref={picker}
        type="file"
      />
    </div>
  )
}

/**
 * Counted after attached captures are left out, so the menu fills up again: with 12 captures of
 * which 3 are attached, it offers 8 of the other 9.
 */
const CAPTURES_OFFERED = 8

/** The latest captures of the window. */
function CapturePicker({ attached, onPick }: { attached: readonly AttachedImage[]; onPick: (capture: Capture) => void }) {
  // Captures are matched by name. An attached image without a `capture` matches none, so it takes
  // nothing out of the menu.
  const captures = useCaptures()
    .filter(({ name }) => !attached.some(({ capture }) => capture?.name === name))
    .slice(0, CAPTURES_OFFERED)
  // Otherwise the button would open an empty menu, for example once all captures are attached. The
  // hook has to stay above this return, since it must run on every render.
  if (!captures.length) return null
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button size="sm" type="button" variant="ghost">
          <Camera size={16} />
          Add a capture
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        {captures.map((capture) => (
          <DropdownMenuItem className="h-auto py-1" key={capture.name} onClick={() => onPick(capture)}>
            <img alt="" className="h-9 w-14 rounded-xs object-cover" src={captureUrl(capture, 'thumb')} />
            {formatTimestamp(capture.meta?.takenAt) || capture.name}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
