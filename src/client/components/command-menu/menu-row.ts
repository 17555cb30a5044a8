import type { ReactNode } from 'react'

export type CommandMenuItem = {
  type: 'item'
  /** A prefix for the kind, then what the thing is known by: `chat:<id>`. */
  id: string
  label: string
  /** Where the words matched in the label. */
  ranges?: readonly number[]
  run: () => void
  icon: ReactNode
  /** A quieter second text. */
  detail?: string
  dot?: ReactNode
  /** Marks at the row's end. */
  trailing?: ReactNode
}
export type CommandMenuRow = CommandMenuItem | { type: 'heading'; id: string; label: string }

export const isItem = (row: CommandMenuRow): row is CommandMenuItem => row.type === 'item'
