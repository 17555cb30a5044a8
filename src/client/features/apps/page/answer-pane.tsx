/*
 * Reads an app's tool and shows what it returned. `AnswerPane` calls the tool without arguments
 * and either hands a listing to `Rows` or shows the answer whole. An opened row mounts
 * `OpenRecord`, which looks for a tool that reads that record in full and falls back to the listed
 * fields. Whatever is on screen is reported through `onReading`, together with the tool and
 * arguments it came from.
 */
import { useQuery } from '@tanstack/react-query'
import { jsonOf } from '@tesselwick/shared/json-of.ts'
import { ChevronRight, RotateCw } from 'lucide-react'
import { useMemo, useState } from 'react'
import type { AppTool } from '../../../../shared/apps/listed-app.ts'
import { cn } from '../../../kit/tools/cn.ts'
import { reasonOf } from '../../../common/base/rpc/reason-of.ts'
import { rpcClient } from '../../../common/base/rpc/client.ts'
import { Button } from '../../../kit/ui/button.tsx'
import { Fields } from '../answers/fields.tsx'
import { useReportReading, type OnReading, type Reading } from '../answers/reading.ts'
import { detailRead, isListing, recordsOf, recordTitle, type AppRecord } from '../answers/records.ts'
import { WholeAnswer } from '../answers/whole-answer.tsx'
import { useSlowAfter } from '../use-slow-after.ts'
import { WorkingButton } from '../../../kit/ui/working-button.tsx'
import { labelOf } from './capabilities.ts'
import { Section, SkeletonFields, SkeletonRows } from './placeholders.tsx'

const SLOW_AFTER_MS = 8000
/** Keeps answers while the person moves between records. */
const FRESH_MS = 5 * 60_000
/** How many rows are drawn at first, and added by each click on "more". */
const ROWS_STEP = 100

/**
 * Each read calls a tool of the app, so remounting, refocusing or reconnecting doesn't repeat it
 * while an answer is cached. With `retry` off, a failure shows at once instead of after several
 * attempts.
 */
const useRead = (slug: string, tool: string, args: Record<string, string>, enabled = true) =>
  useQuery({
    ...rpcClient.apps.inspector.read.queryOptions({ input: { args, slug, tool } }),
    enabled,
    refetchOnMount: false,
    refetchOnReconnect: false,
    refetchOnWindowFocus: false,
    retry: false,
    staleTime: FRESH_MS,
  })

type AnswerPaneProps = { onReading: OnReading; reads: readonly AppTool[]; slug: string; tool: AppTool }

/** Shows the answer of a tool that needs no arguments: a list whose rows can be opened, or a single record. */
export function AnswerPane({ onReading, reads, slug, tool }: AnswerPaneProps) {
  const { data: answer, error, isFetching, isPending, refetch } = useRead(slug, tool.name, {})
  const isSlow = useSlowAfter(isPending, SLOW_AFTER_MS)
  // The text of a failed answer isn't parsed, so it can't be mistaken for a list of records.
  const parsed = useMemo(() => (answer && !answer.isError ? jsonOf(answer.text) : undefined), [answer])
  // Rows need an answer that parsed, has no images and counts as a listing. An answer with images
  // is shown whole, because rows would leave the images out. An empty listing still gives an
  // array, so it reaches `Rows` and not the whole-answer view.
  const rows = parsed !== undefined && !answer?.images.length && isListing(parsed) ? recordsOf(parsed) : undefined
  const label = labelOf(tool.name)
  return (
    <section aria-busy={isFetching} aria-label={label} className="min-w-0">
      <header className="flex h-8 items-center gap-2">
        <h2 className="min-w-0 flex-1 truncate text-sm font-semibold">{label}</h2>
        {rows && <span className="text-xs text-muted-foreground tabular-nums">{rows.length} found</span>}
        <WorkingButton aria-label="Read again" isWorking={isFetching} onClick={() => void refetch()} size="icon-sm" variant="ghost">
          <RotateCw className={isFetching && !isPending ? 'animate-spin' : undefined} size={14} />
        </WorkingButton>
      </header>
      {isPending ? (
        <Section>
          {isSlow && <p className="py-2 text-sm text-muted-foreground">This is taking longer than usual.</p>}
          <SkeletonRows count={6} />
        </Section>
      ) : rows ? (
        <Rows onReading={onReading} reads={reads} rows={rows} slug={slug} tool={tool} />
      ) : (
        <Section className="border-t border-border pt-3">
          <WholeAnswer
            answer={answer}
            error={error ? reasonOf(error) || 'Couldn’t read this.' : undefined}
            onReading={onReading}
            parsed={parsed}
            reading={error ? null : { args: '{}', title: label, tool: tool.name }}
          />
        </Section>
      )}
    </section>
  )
}

function Rows({ rows, tool, ...shared }: AnswerPaneProps & { rows: readonly AppRecord[] }) {
  // The position of the one open row, or undefined if all are closed. Opening row 4 while row 1 is
  // open therefore closes row 1. Positions stay valid when more rows are drawn, because the slice
  // starts at 0 each time.
  const [open, setOpen] = useState<number>()
  // With 250 rows, 100 are drawn at first and 200 after one click. The next click raises this to
  // 300, the slice ends at 250, and the button disappears because 300 is not below 250.
  const [shown, setShown] = useState(ROWS_STEP)
  // Has to stay below the hooks, which must run in the same order on each render.
  if (!rows.length) return <p className="border-t border-border py-3 text-sm text-muted-foreground">Nothing there.</p>
  return (
    <Section>
      <ul className="min-w-0">
        {rows.slice(0, shown).map((record, index) => {
          const isOpen = index === open
          return (
            <li className="min-w-0 border-t border-border" key={index}>
              <button
                aria-expanded={isOpen}
                className={cn(
                  '-mx-2 flex min-h-10 w-[calc(100%+1rem)] min-w-0 items-center gap-2 rounded-sm px-2 text-left text-sm hover:bg-accent',
                  isOpen && 'font-medium',
                )}
                onClick={() => setOpen(isOpen ? undefined : index)}
                type="button"
              >
                <ChevronRight className={cn('flex-none text-muted-foreground transition-transform', isOpen && 'rotate-90')} size={14} />
                <span className="min-w-0 flex-1 truncate" dir="auto">
                  {recordTitle(record)}
                </span>
              </button>
              {isOpen && <OpenRecord {...shared} record={record} tool={tool} />}
            </li>
          )
        })}
      </ul>
      {shown < rows.length && (
        <Button className="mt-2 justify-self-start" onClick={() => setShown(shown + ROWS_STEP)} size="xs" type="button" variant="secondary">
          Show more
        </Button>
      )}
    </Section>
  )
}

/** The record of an opened row. It is read in full if the app has a tool for that. */
function OpenRecord({ onReading, reads, record, slug, tool }: AnswerPaneProps & { record: AppRecord }) {
  // Undefined if no tool fits this record. The read below is then disabled, and the row shows what
  // the list contained.
  const detail = useMemo(() => detailRead(reads, tool, record), [reads, record, tool])
  // A hook can't be skipped, so the empty tool name and arguments only fill in for a read that is
  // disabled. `isLoading` matters here: a disabled query stays pending for good, and `isPending`
  // would leave the skeleton up forever.
  const { data: answer, isLoading } = useRead(slug, detail?.tool ?? '', detail?.args ?? {}, detail !== undefined)
  const isSlow = useSlowAfter(isLoading, SLOW_AFTER_MS)
  // If the full record can't be read, show what the list contained.
  const whole = answer?.isError ? undefined : answer
  const parsed = useMemo(() => whole && jsonOf(whole.text), [whole])
  // Names the source of what is shown. Once the full record is there, that is the detail tool with
  // its arguments. Until then, and after a failure, it is the list's tool with `{}`.
  const reading: Reading = {
    title: recordTitle(record),
    tool: whole && detail ? detail.tool : tool.name,
    args: JSON.stringify(whole && detail ? detail.args : {}),
  }
  // The skeleton gives way to the listed fields once the read is slow, so the person has something
  // to look at. The read goes on, and its answer replaces those fields when it arrives.
  return (
    <div className="min-w-0 pb-3 pl-5.5">
      {isLoading && !isSlow ? (
        <SkeletonFields />
      ) : whole ? (
        <WholeAnswer answer={whole} onReading={onReading} parsed={onlyRecord(parsed)} reading={reading} />
      ) : (
        <ListedRecord onReading={onReading} reading={reading} record={record} />
      )}
    </div>
  )
}

/** Some tools return a single record as a list of one, or wrapped in a field. */
function onlyRecord(parsed: unknown): unknown {
  if (parsed === undefined || !isListing(parsed)) return parsed
  // Only a bare array is unwrapped, and only if it holds exactly one record: `[{ id: 1 }]` becomes
  // `{ id: 1 }`. Two records stay a list, and an object around a list is passed on as it is.
  const records = recordsOf(parsed)
  return Array.isArray(parsed) && records.length === 1 ? records[0] : parsed
}

/**
 * A component of its own, so that the reporting hook runs only while the listed fields are on
 * screen. `WholeAnswer` is given `onReading` itself.
 */
function ListedRecord({ onReading, reading, record }: { onReading: OnReading; reading: Reading; record: AppRecord }) {
  useReportReading(onReading, reading)
  return <Fields record={record} />
}
