import { useAtom } from 'jotai'
import { useMemo } from 'react'
import { z } from 'zod'
import { keptMembersAtom } from '../../../../common/base/kept-state.ts'
import { cellKey, type GridBlock } from '../../../../kit/data-grid/types.ts'
import { numbered, useFileAsks } from '../../../../common/comments/staged-comments.ts'

const CellSchema = z.object({ row: z.number(), column: z.number() })

/** The first cell of the block that each ask is about, by the ask's id. */
const askedCellsAtom = keptMembersAtom<ReadonlyMap<string, z.infer<typeof CellSchema>>>({
  key: 'ask-cells.v1',
  fileOf: () => 'layout',
  join: (members) =>
    new Map(
      Array.from(members).flatMap(([id, member]) => {
        const cell = CellSchema.safeParse(member).data
        return cell ? [[id, cell] as const] : []
      }),
    ),
  split: (cells) => cells,
})

/** The numbers of a table's asks, by the cells that they were asked from. */
export function useTableMarks(hostPath: string): { marks: ReadonlyMap<string, string>; remember: (id: string, block: GridBlock) => void } {
  const asks = useFileAsks(hostPath)
  const [cells, setCells] = useAtom(askedCellsAtom)
  const marks = useMemo(
    () =>
      new Map(
        numbered(asks, ({ path }) => path).flatMap(({ ask, n }) => {
          const cell = cells.get(ask.id)
          return cell ? [[cellKey(cell.row, cell.column), String(n)] as const] : []
        }),
      ),
    [asks, cells],
  )
  const remember = (id: string, { columns: [column], rows: [row] }: GridBlock) => {
    if (row !== undefined && column !== undefined)
      setCells((held) => new Map(Array.from(held).filter(([key]) => asks.some((ask) => ask.id === key))).set(id, { row, column }))
  }
  return { marks, remember }
}
