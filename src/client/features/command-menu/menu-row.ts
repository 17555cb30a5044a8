import type { ReactNode } from 'react'

export type CommandMenuItem = {
  type: 'item'
  /** The kind, then the thing's own id: `chat:<id>`. */
  id: string
  label: string
  /** The parts of the label that match the words. */
  ranges?: readonly number[]
  /** Only some of the words match. Enter opens the row only after the person has moved to it. */
  isPartial?: true
  run: () => void
  /** Called when the person sees the row selected. What is found later for the same words then leaves it where it is. */
  onSelected?: () => void
  icon: ReactNode
  /** A second text in a muted colour. */
  detail?: string
  dot?: ReactNode
  /** Icons at the end of the row. */
  trailing?: ReactNode
}
export type CommandMenuRow = CommandMenuItem | { type: 'heading'; id: string; label: string }

export const isItem = (row: CommandMenuRow): row is CommandMenuItem => row.type === 'item'
