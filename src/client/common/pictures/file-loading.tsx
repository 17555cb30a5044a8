import { Spinner } from '../../kit/ui/spinner.tsx'
import { useHasWaited } from '../../kit/ui/delayed.tsx'

/** A file that loads faster than this shows no spinner. */
const SPINNER_DELAY_MS = 500

/** Shown while a view's file loads. While it is "quiet", the previous view may stay visible. */
export function FileLoading() {
  if (!useHasWaited(SPINNER_DELAY_MS)) return <span data-file-loading="quiet" hidden />
  return (
    <div className="grid size-full place-items-center text-muted-foreground" data-file-loading="">
      <Spinner className="size-5" delay={0} />
    </div>
  )
}
