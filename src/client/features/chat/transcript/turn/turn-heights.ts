import { placeOfId } from '@tesselwick/workspace/lib/ids/id-order.ts'
import { guessedHeight } from './drawn-span.ts'
import type { PlacedTurn } from './transcript-layout.ts'

/**
 * The height of each turn when it was last drawn, or an estimate. Gaps use it for the turns that aren't drawn. Reading it costs only as
 * much as the changed turns, however long the transcript is.
 */
export class TurnHeights {
  private readonly measured = new Map<string, number>()
  private turns: readonly PlacedTurn[] = []
  private heights: number[] = []

  /** In the order of the turns. */
  of(turns: readonly PlacedTurn[]): readonly number[] {
    if (turns === this.turns) return this.heights
    const { heights, turns: before } = this
    this.heights = turns.map((placed, place) =>
      placed === before[place] ? heights[place] : (this.measured.get(placed.id) ?? guessedHeight(placed.turn)),
    )
    this.turns = turns
    return this.heights
  }

  note(id: string, height: number): void {
    this.measured.set(id, height)
    const place = placeOfId(this.turns, id)
    if (this.turns[place]?.id === id) this.heights[place] = height
  }
}
