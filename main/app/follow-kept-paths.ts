import { isDeepStrictEqual } from 'node:util'
import { captureFor } from '../base/capture-exception.ts'
import { followPlaces, shareMoves } from '../base/files/moves.ts'
import type { Places } from '../base/files/moves/move-trail.ts'
import { movedPath } from '../base/files/moves/moved-path.ts'
import { followMoveInBookmarks } from './bookmarks/bookmarks.ts'
import { followMoveInDrafts } from './drafts/drafts.ts'
import { keptState } from './kept-state/kept-state.ts'
import { followMoveInUnsavedEdits } from './unsaved-edits/unsaved-edits.ts'
import { getMachinePreferences } from './workspaces/preferences.ts'

/**
 * Lets everything that the windows' stores keep under a path follow its file or folder, also if another computer moved it. If you begin to
 * keep something under a path, add it here and to the table in `kept-paths.test.ts`, or find the file with `placeNow` when it is needed.
 */
export function followKeptPaths(): () => void {
  const stores = [keptState.followMove, followMoveInSidebar, followMoveInDrafts, followMoveInBookmarks, followMoveInUnsavedEdits]
  const ends = stores.map((follow) => followPlaces((from, to) => follow({ from, to })))
  const sharing = shareMoves()
  sharing.catch(captureFor('files'))
  return () => {
    ends.forEach((end) => end())
    void sharing.then(
      (end) => end(),
      () => {}, // Reported above.
    )
  }
}

/** Updates the pinned places of Files. */
function followMoveInSidebar(move: Places): void {
  const places = getMachinePreferences().get('sidebarPlaces')
  if (!places) return
  const moved = (list: readonly string[]) => list.map((place) => movedPath(place, move))
  const now = { pinned: moved(places.pinned), unpinned: moved(places.unpinned), order: moved(places.order) }
  if (!isDeepStrictEqual(now, places)) getMachinePreferences().set('sidebarPlaces', now)
}
