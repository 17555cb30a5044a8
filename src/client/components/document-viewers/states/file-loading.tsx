import { Spinner } from '../../ui/spinner.tsx'
import { useHasWaited } from '../../ui/delayed.tsx'

/** A file that is there sooner shows no sign of having been waited for. */
const SPINNER_DELAY_MS = 500

/** A view whose file is on its way. While it says "quiet", what lay under the view may stay in sight. */
export function FileLoading() {
  if (!useHasWaited(SPINNER_DELAY_MS)) return <span data-file-loading="quiet" hidden />
  return (
    <div className="grid size-full place-items-center text-muted-foreground" data-file-loading="">
      <Spinner className="size-5" delay={0} />
    </div>
  )
}
