import type { Picked } from './picked-rows.ts'

/**
 * While an arrow key is held down, a file is only shown once the selection has rested on it for this long. So the files in between aren't
 * loaded.
 */
export const HELD_SHOW_REST_MS = 150

type Place = {
  openFile: string | undefined
  /** How often the person arrived from elsewhere. The first selection after that isn't their own. */
  arrivals: number
}
/** Shows a selected file in place of the open one. */
type Show = (hostPath: string, select: string) => void

/** Whether the same things are picked, even if another program has renamed or saved them. */
const isSamePick = (one: Picked, other: Picked | undefined) =>
  one.length === other?.length &&
  one.every(({ entry: { key, path } }, index) => {
    const before = other[index].entry
    return path === before.path || (key !== undefined && key === before.key)
  })

/** Makes the open file follow the selection in the folder next to it. */
export function createPickFollower(show: Show) {
  let last: Picked | undefined
  let place: Place = { arrivals: 0, openFile: undefined }
  let pickedAt: number | undefined
  let isArrowHeld = false
  let held: ReturnType<typeof setTimeout> | undefined
  return {
    /** Call this after each render with the tab's current state. */
    standsAt: (now: Place) => void (place = now),
    /** Call this for each press of the up or down arrow key. */
    arrowPressed: (isRepeated: boolean) => void (isArrowHeld = isRepeated),
    picked(picked: Picked) {
      const [before, isArrival] = [last, pickedAt !== place.arrivals]
      last = picked
      pickedAt = place.arrivals
      if (place.openFile === undefined || isArrival || isSamePick(picked, before)) return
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
