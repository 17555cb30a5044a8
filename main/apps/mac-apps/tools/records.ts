/**
 * Separates the fields of a record that a script prints. Only a body can contain this character or `RS`: in all other fields, the scripts
 * replace them by spaces.
 */
export const US = '\u001F'
/** Ends each record. */
export const RS = '\u001E'

/** Splits an output into records, each a list of fields. */
export const parseRecords = (output: string): string[][] => output.split(RS).flatMap((record) => (record.trim() ? [record.split(US)] : []))

/** Parses a single record whose last field is a body. Separators within the body belong to it. */
export function parseRecordWithText(output: string, fields: number): string[] {
  const parts = output.split(US)
  const text = parts.slice(fields - 1).join(US)
  return [...parts.slice(0, fields - 1), text.replaceAll(/\r\n?/g, '\n')]
}

/** Passes lists as script arguments. Each list is preceded by its length. */
export const listArgs = (...lists: (readonly string[])[]): string[] => lists.flatMap((list) => [String(list.length), ...list])

export const withoutLastBreaks = (text: string): string => text.replace(/[\r\n]+$/, '')

/** Sorts the newest entries first and those without a time last. */
export const newestFirst = <Entry>(entries: readonly Entry[], timeOf: (entry: Entry) => string | null): Entry[] =>
  entries.toSorted((one, other) => {
    const [first, second] = [timeOf(one) ?? '', timeOf(other) ?? '']
    return first < second ? 1 : first > second ? -1 : 0
  })
