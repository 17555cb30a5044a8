import type { XlsxCellStyleContext } from '@extend-ai/react-xlsx'
import { useCallback, useState } from 'react'
import { NOT_COMPUTED } from './computable.ts'

/** What the component shows for a formula that it can't read, or whose functions it doesn't have. */
const UNCOMPUTED: ReadonlySet<string> = new Set([NOT_COMPUTED, '#NAME?', '#VALUE!'])

/** Whether a cell without a result has been drawn. Call the returned function for each cell as it is drawn. */
export function useSeenUncomputed(lacksResults: boolean): [boolean, (cell: Pick<XlsxCellStyleContext, 'value'>) => void] {
  const [isSeen, setIsSeen] = useState(false)
  const look = useCallback(
    ({ value }: Pick<XlsxCellStyleContext, 'value'>) => {
      // The note can't be added while the sheet is being drawn.
      if (lacksResults && UNCOMPUTED.has(value)) requestAnimationFrame(() => setIsSeen(true))
    },
    [lacksResults],
  )
  return [isSeen, look]
}
