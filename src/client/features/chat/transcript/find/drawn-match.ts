import { findRanges } from '../../../../kit/find/find-highlights.ts'
import { pickAfterLoad, type Pick } from '../../../../kit/find/step-find.ts'
import { drawnTurnIds, turnAround } from '../turn/turn-rows.ts'

/** A loaded turn is drawn within a few frames. A turn that draws nothing must not block the search. */
export const DRAWN_WITHIN_MS = 1000
/** A drawn turn whose text hasn't changed for this long is complete. */
const STILL_MS = 150

type Wanted = { content: HTMLElement; pick: Pick; query: string; turn: string }

/** Waits until a turn is drawn, and returns the match that it was loaded for. Gives up after a while. */
export async function drawnMatch({ content, pick, query, turn }: Wanted): Promise<StaticRange | undefined> {
  const until = performance.now() + DRAWN_WITHIN_MS
  let still = { length: 0, since: 0 }
  for (;;) {
    const now = performance.now()
    const isDrawn = drawnTurnIds(content).has(turn)
    const { length } = content.textContent
    if (!isDrawn || length !== still.length) still = { length, since: now }
    const ranges = isDrawn ? findRanges(content, query) : []
    const own = ranges.filter(({ startContainer }) => turnAround(startContainer) === turn)
    // The fold around the match takes a moment to open.
    if (own.length || now > Math.min(until, still.since + STILL_MS)) return pickAfterLoad(own, pick)
    await new Promise((resolve) => requestAnimationFrame(resolve))
  }
}
