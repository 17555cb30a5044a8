/** A notebook is any program's JSON: nothing in it is where it should be until it was looked at. */
export type JsonObject = Readonly<Record<string, unknown>>

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '')

/** A text, which notebooks mostly keep as a list of lines, each with its own line break. */
export const joinLines = (value: unknown): string =>
  Array.isArray(value) ? value.filter((line) => typeof line === 'string').join('') : textOf(value)

export const readCount = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) ? value : null)
