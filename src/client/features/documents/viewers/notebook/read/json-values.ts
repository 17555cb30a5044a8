/** Any program may have written a notebook's JSON, so every value has to be checked before it is used. */
export type JsonObject = Readonly<Record<string, unknown>>

export const arrayOrEmpty = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])
export const stringOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '')

/** Reads a text. Notebooks mostly store one as a list of lines, each with its own line break. */
export const joinLines = (value: unknown): string =>
  Array.isArray(value) ? value.filter((line) => typeof line === 'string').join('') : stringOrEmpty(value)

export const readCount = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) ? value : null)
