import { z } from 'zod'

/** A record of the table as it was: its index and its text. */
const RecordSchema = z.object({ record: z.number(), key: z.string() })

export const CommentedCellsSchema = z.object({
  columns: z.array(z.object({ column: z.number(), name: z.string() })),
  /** Runs of rows, each by its first and last one. */
  runs: z.array(z.object({ first: RecordSchema, last: RecordSchema })),
  /** How long the file was. In the same text, rows are found even if others are exactly like them. */
  outOf: z.number(),
  /** The table no longer has them. */
  areGone: z.literal(true).optional(),
})
/** A block of a table, described so that it can be found again by the text of its rows. */
export type CommentedCells = z.infer<typeof CommentedCellsSchema>
