import type { Picked } from './picked-rows.ts'

/** How long a held arrow rests before the file that it came to is shown, so that those on the way are not loaded. */
export const HELD_SHOW_REST_MS = 150

type Place = {
  openFile: string | undefined
  /** How often the person was brought somewhere: what is selected there at first is no pick of theirs. */
  arrivals: number
}
/** Shows a picked file in place of the open one. */
type Show = (hostPath: string, select: string) => void

const pathsOf = (picked: Picked) => picked.map(({ entry }) => entry.path).join('\n')

/** Has the open file follow what is picked in the folder beside it. */
export function createPickFollower(show: Show) {
  let last: string | undefined
  let place: Place = { arrivals: 0, openFile: undefined }
  let pickedAt: number | undefined
  let isArrowHeld = false
  let held: ReturnType<typeof setTimeout> | undefined
  return {
    /** Where the tab stands, told after each drawing. */
    standsAt: (now: Place) => void (place = now),
    /** For each press of an arrow up or down. */
    arrowPressed: (isRepeated: boolean) => void (isArrowHeld = isRepeated),
    picked(picked: Picked) {
      const [before, isArrival] = [last, pickedAt !== place.arrivals]
      last = pathsOf(picked)
      pickedAt = place.arrivals
      if (place.openFile === undefined || isArrival || before === last) return
      clearTimeout(held)
      const [only] = picked
      if (picked.length !== 1 || only.entry.kind !== 'file' || only.hostPath === undefined || only.hostPath === place.openFile) return
      const { entry, hostPath } = only
      const showNow = () => place.openFile !== undefined && show(hostPath, entry.path)
      if (isArrowHeld) held = setTimeout(showNow, HELD_SHOW_REST_MS)
      else showNow()
    },
    stop: () => clearTimeout(held),
  }
}
