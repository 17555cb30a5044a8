import { placeOfId } from '@tesselwick/workspace/lib/ids/id-order.ts'
import { guessedHeight } from './drawn-span.ts'
import type { PlacedTurn } from './transcript-layout.ts'

/**
 * What each turn took when it was last drawn, or may take: its gap takes just as much. Reading it costs by the turns that have
 * changed, and not by how many are held.
 */
export class TurnHeights {
  private readonly measured = new Map<string, number>()
  private turns: readonly PlacedTurn[] = []
  private heights: number[] = []

  /** By the turns' places. */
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
