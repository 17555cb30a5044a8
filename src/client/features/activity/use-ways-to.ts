import { SCREEN_ROUTES } from '../../../shared/screen-routes.ts'
import { useGesturesFor } from '../../common/files/open/use-gestures-for.ts'
import { useHasReleaseNotes } from '../updates/release-notes/releases.ts'
import type { PlaceTarget } from './row-places.ts'

/** Returns a function that gives the ways to open a row's place. There are none without a place, or if this build doesn't have it. */
export function useWaysTo() {
  const gesturesFor = useGesturesFor()
  const hasReleaseNotes = useHasReleaseNotes()
  return (target: PlaceTarget | undefined): Partial<ReturnType<typeof gesturesFor>> => {
    const isMissing = target?.kind === 'screen' && target.href === SCREEN_ROUTES.releaseNotes && !hasReleaseNotes
    return target && !isMissing ? gesturesFor(target) : {}
  }
}
