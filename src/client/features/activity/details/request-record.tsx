/*
 * Lays out one logged request to a model in groups of labelled rows: the request itself, its model
 * and its token counts. `RequestRecord` leaves origin, result, model and provider to shared label
 * components and formats the other values itself. Optional values that are missing get no row, and
 * the token group goes away when nothing was counted.
 */
import { longDuration } from '@tesselwick/shared/duration-words.ts'
import { formatTimestamp } from '../../../kit/tools/format-time.ts'
import { ModelLabel, OriginLink, ProviderLabel, ResultText, Tokens } from '../requests/labels.tsx'
import { purposeLabel } from '../requests/request-words.ts'
import { useModelName } from '../requests/use-model-name.ts'
import type { ListedRequest } from '../timeline/timeline.ts'
import { Detail, DetailGroup, ErrorDetail } from './detail-rows.tsx'

/**
 * The label and field of each count, in the order shown. `satisfies` makes a field name that
 * `ListedRequest` lacks fail to compile, while `as const` keeps the exact names for `row[field]`.
 */
const TOKENS = [
  ['Input', 'inputTokens'],
  ['Cache read', 'cacheReadTokens'],
  ['Cache write', 'cacheWriteTokens'],
  ['Output', 'outputTokens'],
  ['Reasoning', 'reasoningTokens'],
  ['Total', 'totalTokens'],
] as const satisfies [label: string, field: keyof ListedRequest][]

/** Shows everything that the log keeps of one request. The prompt and the answer aren't kept. */
export function RequestRecord({ row }: { row: ListedRequest }) {
  const modelName = useModelName()
  // Null means not recorded, whereas 0 is a count and stays. With 1200 input tokens, 0 read from
  // the cache and null elsewhere, the rows are Input and Cache read.
  const counted = TOKENS.filter(([, field]) => row[field] !== null)
  // `durationMs` is compared with null so that a duration of 0 still gets its row, while the texts
  // are tested for truth, which also drops empty ones.
  return (
    <>
      <DetailGroup title="Request">
        <Detail label="For">{purposeLabel(row.purpose)}</Detail>
        <Detail label="From">
          <OriginLink row={row} />
        </Detail>
        <Detail label="Started">{formatTimestamp(row.startedAt)}</Detail>
        {row.durationMs !== null && <Detail label="Took">{longDuration(row.durationMs)}</Detail>}
        <Detail label="Result">
          <ResultText row={row} />
        </Detail>
        {row.error && <ErrorDetail error={row.error} />}
      </DetailGroup>
      <DetailGroup title="Model">
        <Detail label="Model">
          <ModelLabel mark={false} row={row} />
        </Detail>
        {row.modelServed && row.modelRequested && <Detail label="Asked for">{modelName(row.modelRequested)}</Detail>}
        <Detail label="Provider">
          <ProviderLabel row={row} />
        </Detail>
        {row.finishReason && <Detail label="Ended by">{row.finishReason}</Detail>}
        {row.responseId && (
          <Detail code label="Response">
            {row.responseId}
          </Detail>
        )}
      </DetailGroup>
      {counted.length > 0 && (
        <DetailGroup title="Tokens">
          {counted.map(([label, field]) => (
            <Detail key={field} label={label}>
              <Tokens count={row[field]} />
            </Detail>
          ))}
        </DetailGroup>
      )}
    </>
  )
}
