import { isRecord } from '@tesselwick/shared/is-record.ts'
import { DateSchema } from '../../session-message/date.ts'

/**
 * Makes times of the metadata fields that hold one as text, ahead of a schema that wants times. Text
 * that is no time stays, for the schema to refuse.
 */
export function withMetadataDates(keys: readonly string[]) {
  return (value: unknown): unknown => {
    if (!isRecord(value) || !isRecord(value.metadata)) return value
    const metadata = { ...value.metadata }
    for (const key of keys) {
      const text = metadata[key]
      if (typeof text === 'string') metadata[key] = DateSchema.safeParse(text).data ?? text
    }
    return { ...value, metadata }
  }
}
