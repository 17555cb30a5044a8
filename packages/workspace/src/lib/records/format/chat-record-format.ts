/*
 * Serialises new records to JSON lines and gives reasons for refusing them. `refusal` parses the
 * written line back with the reader's own schemas.
 */
import { wholeJSON } from '@tesselwick/shared/whole-text.ts'
import { readLogLine, readSettingsLine, type NewRecord } from './record-schemas.ts'
import type { RecordFormat } from './record-writer.ts'

/** The format of a chat's logs or settings files. Refuses records that a reader would ignore. */
export function chatRecordFormat(kind: 'log' | 'settings', path: string): RecordFormat<NewRecord> {
  const line = ({ t, at, ...rest }: NewRecord, seq: number) => wholeJSON(JSON.stringify({ t, at, seq, ...rest }))
  return {
    line,
    misplaced({ t }, lastSeq) {
      // A `lastSeq` of -1 means that the file has no records yet. In a log, exactly the first
      // record must be a header; settings files have none, so nothing is misplaced there.
      if (kind === 'settings' || (t === 'session') === (lastSeq === -1)) return undefined
      return t === 'session' ? `${path} already has its header` : `${path} has no header to come after`
    },
    refusal(record, written = line(record, 0)) {
      if ((record.t === 'set') !== (kind === 'settings')) return `A ${record.t} record does not belong in a ${kind} file`
      const read = kind === 'log' ? readLogLine(written) : readSettingsLine(written)
      return read ? undefined : `This ${record.t} record would not read back from ${path}`
    },
  }
}
