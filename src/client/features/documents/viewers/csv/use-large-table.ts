/*
 * Shows a table that is too large for the page to hold, by keeping its rows in a worker and only a
 * stretch of them here. The hook starts one worker for a file and turns each stretch that arrives
 * into a sparse list of rows for the grid. The grid reports which rows it looks at, and that leads
 * to requests for further stretches. Copying and quoting also go to the worker, and their answers
 * are matched to their promises by id.
 */
import { useEffect, useMemo, useState } from 'react'
import type { PlacedBlock, RowStore, ShownRow } from '../../../../kit/data-grid/row-store.ts'
import type { GridColumn, GridRow } from '../../../../kit/data-grid/types.ts'
import { MAX_SHOWN_ROWS } from '../../../../kit/data-grid/use-grid-view.ts'
import type { HeldRows, LargeFile, TableAnswer, TableRequest } from './large-table-worker.ts'

type Text = { label: string; text: string }
type Keeper = Pick<RowStore, 'arrange' | 'copy' | 'look'> & { quote: (block: PlacedBlock) => Promise<Text> }
type Table = { columns: GridColumn[]; isCut: boolean; first: GridRow[] }
type State = { held: HeldRows; keeper: Keeper; table: Table }

/** Asks for more rows when the view is this close to the end of those it has. */
const ASK_WITHIN = 30

/** A table whose rows a worker keeps. Returns undefined until the first rows have arrived. */
export function useLargeTable(file: LargeFile) {
  const [state, setState] = useState<State>()
  const [failure, setFailure] = useState<string>()
  // `keepTable` returns its cleanup, so another file ends the old worker and starts a new one.
  useEffect(() => keepTable(file, setState, setFailure), [file])
  const held = state?.held
  const shown = useMemo(() => {
    const places: ShownRow[] = []
    if (!held) return places
    // Setting the length leaves holes for rows that haven't arrived. If the stretch starts at 200
    // and has 100 rows, only places 200 to 299 are filled.
    places.length = Math.min(held.shownCount, MAX_SHOWN_ROWS)
    for (const [index, original] of held.rows.entries()) {
      // The id and index come from the number that the worker sent with the row, not from its
      // place in the view.
      const number = held.numbers[index] ?? 0
      if (held.first + index < places.length) places[held.first + index] = { id: String(number), index: number, original }
    }
    return places
  }, [held])
  // Thrown while rendering, so that an error boundary can catch it.
  if (failure !== undefined) throw new Error(failure)
  if (!state) return undefined
  const { keeper, table } = state
  const { rowCount, shownCount } = state.held
  return { ...table, quote: keeper.quote, store: { ...keeper, rowCount, shown, shownCount } satisfies RowStore }
}

function keepTable(
  file: LargeFile,
  show: (next: (before: State | undefined) => State | undefined) => void,
  fail: (reason: string) => void,
) {
  const worker = new Worker(new URL('./large-table-worker.ts', import.meta.url), { type: 'module' })
  const ask = (request: TableRequest) => worker.postMessage(request)
  const asked = new Map<number, PromiseWithResolvers<Text>>()
  let count = 0
  let held: HeldRows | undefined
  let wanted = { first: 0, last: 0 }
  let isLooking = false
  // Lets one look be on its way at a time. Until its answer arrives, scrolling only updates
  // `wanted`, and the answer calls this again.
  const lookOn = () => {
    if (!held || isLooking) return
    // If rows 100 to 299 are held, a view of 140 to 260 is covered, since 110 and 290 lie within
    // them. A view of 120 to 150 isn't, since 90 doesn't. At the start and the end of the table no
    // margin is needed.
    const isHeld =
      (held.first === 0 || wanted.first - ASK_WITHIN >= held.first) &&
      Math.min(wanted.last + ASK_WITHIN, held.shownCount - 1) < held.first + held.rows.length
    if (isHeld) return
    isLooking = true
    ask({ look: wanted })
  }
  const request = (make: (id: number) => TableRequest) => {
    const answer = Promise.withResolvers<Text>()
    asked.set(++count, answer)
    ask(make(count))
    return answer.promise
  }
  const keeper: Keeper = {
    // Sent without an id, so no promise waits for it.
    arrange: (arrange) => ask({ arrange }),
    copy: async (copy, withHeaders) => (await request((id) => ({ copy, id, withHeaders }))).text,
    look(first, last) {
      wanted = { first, last }
      lookOn()
    },
    quote: (quote) => request((id) => ({ id, quote })),
  }
  worker.onmessage = ({ data }: MessageEvent<TableAnswer>) => {
    if ('held' in data) {
      const { held: next, table } = data
      held = next
      isLooking = false
      show((before) => {
        // The table's description needn't come with every stretch, so the known one is kept.
        // `first` stays with the rows that arrived first, whatever stretch is held later.
        const known = table ? { ...table, first: before?.table.first ?? next.rows } : before?.table
        return known && { held: next, keeper, table: known }
      })
      return lookOn()
    }
    const answer = data.id === undefined ? undefined : asked.get(data.id)
    if (data.id !== undefined) asked.delete(data.id)
    // A failure that no waiting request claims fails the whole table, while one with a known id
    // only rejects its own promise.
    if ('text' in data) answer?.resolve(data)
    else if (answer) answer.reject(new Error(data.failed))
    else fail(data.failed)
  }
  worker.onerror = ({ message }) => fail(message || 'Couldn’t read the table')
  ask({ open: file })
  return () => worker.terminate()
}
