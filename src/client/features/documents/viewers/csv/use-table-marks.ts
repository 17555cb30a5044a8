/*
 * Keeps staged asks attached to their table cells and supplies the numbers that mark those cells.
 * After a change of the document, an effect places the asks again with the help of the version
 * before. The marks are then derived from the asks and the current document.
 */
import { useStore } from 'jotai'
import { useEffect, useMemo, useRef } from 'react'
import { placeComments } from '../../../../common/comments/place-comments.ts'
import { numbered, stagedAsksAtom, useFileAsks } from '../../../../common/comments/staged-comments.ts'
import { cellKey, type GridBlock } from '../../../../kit/data-grid/types.ts'
import { hasKey, type ParsedCsv } from '../../../../../shared/delimited-text/parse-csv.ts'
import { placeBlock, placeCells } from './place-cells.ts'

type TableMarks = { marks: ReadonlyMap<string, string>; remember: (id: string, block: GridBlock) => void }

/** The numbers of a table's asks, by the cells that they were asked from. The asks follow their cells while the table changes. */
export function useTableMarks(hostPath: string, doc: ParsedCsv): TableMarks {
  const store = useStore()
  const asks = useFileAsks(hostPath)
  const shown = useRef<ParsedCsv>(undefined)
  useEffect(() => {
    // Read before it is overwritten, so this is the document of the previous run, or undefined on
    // the first.
    const before = shown.current
    shown.current = doc
    const isOfTable = (path: string) => path === hostPath
    // An ask whose cells aren't found keeps its old references and is flagged, so a later version
    // can still be searched for them.
    store.set(
      stagedAsksAtom,
      placeComments(({ cells, path }) =>
        cells && isOfTable(path) ? (placeCells(doc, cells, before) ?? { cells: { ...cells, areGone: true } }) : undefined,
      ),
    )
  }, [doc, hostPath, store])
  const marks = useMemo(
    () =>
      new Map(
        numbered(asks, ({ path }) => path).flatMap(({ ask: { cells }, n }) => {
          // The mark sits on the first cell of a block only.
          const [column, first] = [cells?.columns[0]?.column, cells?.runs[0]?.first]
          // A new document is rendered before the effect has moved the asks. Without the key
          // check, a number could briefly show on another row.
          if (column === undefined || !first || first.record >= doc.values.length || !hasKey(doc, first.record, first.key)) return []
          return [[cellKey(doc.rowRecords.indexOf(first.record), column), String(n)] as const]
        }),
      ),
    [asks, doc],
  )
  const remember = (id: string, block: GridBlock) =>
    store.set(
      stagedAsksAtom,
      placeComments((ask) => (ask.id === id ? placeBlock(doc, block) : undefined)),
    )
  return { marks, remember }
}
