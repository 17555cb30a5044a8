/*
 * Draws the spinner in four sizes side by side, each with a caption that says where such a size
 * belongs. A delay of 0 makes them appear at once.
 */
import { Spinner } from '../../../../components/ui/spinner.tsx'
import { DebugState } from '../../debug-state.tsx'
import { Lead } from '../../lead.tsx'

/**
 * `size-8` is as tall as the `h-8` box around each ring, which keeps the captions on one line.
 * Labels serve as keys, so they have to differ.
 */
const SIZES = [
  { className: 'size-3', label: 'In a small button', thickness: 1.5 },
  { className: 'size-4', label: 'In a row', thickness: 2 },
  { className: 'size-5', label: 'Over a picture', thickness: 2 },
  { className: 'size-8', label: 'On a page', thickness: 3 },
] as const

export const SpinnerTab = () => (
  <>
    <Lead>
      The ring the app turns while something loads. Most spinners wait a moment before they appear, so a quick load shows nothing. These all
      appear at once.
    </Lead>
    <DebugState className="flex flex-wrap gap-8" id="spinner-sizes">
      {SIZES.map(({ className, label, thickness }) => (
        <figure className="grid justify-items-center gap-1" key={label}>
          <span className="grid h-8 place-items-center">
            <Spinner className={className} delay={0} thickness={thickness} />
          </span>
          <figcaption className="text-xs text-muted-foreground">{label}</figcaption>
        </figure>
      ))}
    </DebugState>
  </>
)
